import { createServer } from 'node:net';

/** The port that the user has chosen, or nothing when the stored text names none. */
export function storedPort(text: string | undefined): number | undefined {
  const port = Number.parseInt(text ?? '', 10);
  return port >= 1 && port <= 65535 ? port : undefined;
}

/** A port that could be bound a moment ago: the preferred one, else one that the system chooses. */
export async function findFreePort(preferred?: number): Promise<number> {
  if (preferred !== undefined && (await isFree(preferred))) return preferred;
  return bindFor(0);
}

/**
 * The page asks for `localhost`, and some systems let one program have every interface while another holds the
 * loopback address: the page would then reach the other one.
 */
async function isFree(port: number): Promise<boolean> {
  for (const host of [undefined, '127.0.0.1', '::1']) {
    try {
      await bindFor(port, host);
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      const hasNoSuchAddress = host === '::1' && code !== 'EADDRINUSE' && code !== 'EACCES';
      if (!hasNoSuchAddress) return false;
    }
  }
  return true;
}

/** Binds the port, lets it go and answers its number. Without a host it takes every interface. */
function bindFor(port: number, host?: string): Promise<number> {
  return new Promise((resolve, reject) => {
    const probe = createServer();
    probe.once('error', reject);
    probe.listen({ port, host, exclusive: true }, () => {
      const address = probe.address();
      const bound = typeof address === 'object' && address ? address.port : port;
      probe.close(() => resolve(bound));
    });
  });
}
