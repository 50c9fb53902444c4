/*
 * Relays loopback connections through listeners of its own, so that all of them can be broken at
 * once. `through` opens a relay for each port found in a text and puts the relay's port in its
 * place; `carry` joins each accepted socket to the real port. Cutting sets a shared flag and
 * destroys the recorded sockets, and mending clears the flag, so that new connections pass again.
 */
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';

/** The photographer's one line to the outside, which can be cut. */
export function createLine() {
  const sockets = new Set<Socket>();
  const relays: Server[] = [];
  let isCut = false;

  function carry(near: Socket, port: number): void {
    if (isCut) return void near.resetAndDestroy();
    const far = connect({ port, host: '127.0.0.1', noDelay: true });
    for (const [from, to] of [
      [near, far],
      [far, near],
    ] as const) {
      // `pipe` does not pass errors on, so a failing side has to destroy the other itself.
      sockets.add(from.on('error', () => to.destroy()).on('close', () => sockets.delete(from)));
      from.pipe(to);
    }
  }

  return {
    /** Leads every loopback address in the text through the line. */
    async through(text: string): Promise<string> {
      const ports = new Map<string, number>();
      const address = /(?<=127\.0\.0\.1:)\d+/g;
      // Without an address `match` gives null, the set is empty and the text comes back unchanged.
      for (const port of new Set(text.match(address))) {
        const relay = createServer({ noDelay: true }, (near) => carry(near, Number(port)));
        relays.push(relay);
        await once(relay.listen(0, '127.0.0.1'), 'listening');
        ports.set(port, (relay.address() as AddressInfo).port);
      }
      return text.replace(address, (port) => `${ports.get(port)}`);
    },
    cut() {
      isCut = true;
      for (const socket of sockets) socket.destroy();
    },
    mend() {
      isCut = false;
    },
    close() {
      for (const relay of relays) relay.close();
    },
  };
}
