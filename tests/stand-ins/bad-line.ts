import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

/** The same numbers from 0 up to 1 for the same seed. */
export function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}

/**
 * A line to a loopback port that refuses some connections. Every other one it drops, or lets fall silent, after
 * up to `lifeBytes` in both directions together.
 */
export async function startBadLine(port: number, random: () => number, lifeBytes: number) {
  const sockets = new Set<Socket>();
  const faults = { refused: 0, dropped: 0, hung: 0 };
  let connections = 0;

  const server = createServer({ noDelay: true }, (near) => {
    const far = connect({ port, host: '127.0.0.1', noDelay: true });
    const drop = () => {
      near.destroy();
      far.destroy();
    };
    for (const socket of [near, far]) {
      sockets.add(socket.on('error', drop).on('close', () => sockets.delete(socket)));
    }
    // A worker that is refused at first takes no file at all, which would leave little to try.
    const isRefused = ++connections > 8 && random() < 0.2;
    if (isRefused) {
      faults.refused++;
      return drop();
    }
    const fate = random() < 0.3 ? 'hung' : 'dropped';
    let left = lifeBytes * (0.25 + 0.75 * random());
    const carry = (from: Socket, to: Socket) => {
      from.on('end', () => (left > 0 || from === near) && to.end());
      from.on('data', (chunk: Buffer) => {
        if (left <= 0) return;
        left -= chunk.length;
        if (left > 0) return to.write(chunk);
        faults[fate]++;
        if (fate === 'dropped') drop();
      });
    };
    carry(near, far);
    carry(far, near);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

  return {
    port: (server.address() as AddressInfo).port,
    faults,
    close() {
      for (const socket of sockets) socket.destroy();
      server.close();
    },
  };
}
