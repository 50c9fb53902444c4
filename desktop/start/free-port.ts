import { connect, createServer } from 'node:net';

/**
 * No browser opens a page there, as the standard for their requests demands: they belong to services that a prepared
 * page could otherwise speak to.
 */
export const BLOCKED_PORTS: ReadonlySet<number> = new Set([
  ...[1, 7, 9, 11, 13, 15, 17, 19, 20, 21, 22, 23, 25, 37, 42, 43, 53, 69, 77, 79, 87, 95],
  ...[101, 102, 103, 104, 109, 110, 111, 113, 115, 117, 119, 123, 135, 137, 139, 143, 161, 179],
  ...[389, 427, 465, 512, 513, 514, 515, 526, 530, 531, 532, 540, 548, 554, 556, 563, 587, 601, 636],
  ...[989, 990, 993, 995, 1719, 1720, 1723, 2049, 3659, 4045, 4190, 5060, 5061, 6000, 6566],
  ...[6665, 6666, 6667, 6668, 6669, 6679, 6697, 10080],
]);

/** The port that the user has chosen, or nothing when the stored text names none that can be used. */
export function storedPort(text: string | undefined): number | undefined {
  const port = Number.parseInt(text ?? '', 10);
  return port >= 1 && port <= 65535 && !BLOCKED_PORTS.has(port) ? port : undefined;
}

/**
 * A port that could be bound a moment ago: the preferred one, else one that the system chooses. It is tried where the
 * server will listen and nowhere else: Windows' firewall asks about whatever listens beyond this computer.
 */
export async function findFreePort(preferred?: number, host = '127.0.0.1'): Promise<number> {
  if (preferred !== undefined && !(await isAnswered(preferred))) {
    try {
      return await bindFor(preferred, host);
    } catch {
      // Another program has it.
    }
  }
  return bindFor(0, host);
}

/**
 * The page asks for `localhost`, and some systems let one program have every interface while another holds the
 * loopback address: the page would then reach the other one.
 */
async function isAnswered(port: number): Promise<boolean> {
  const answers = await Promise.all(['127.0.0.1', '::1'].map((host) => isAnsweredAt(host, port)));
  return answers.includes(true);
}

function isAnsweredAt(host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port });
    const finish = (isAnswer: boolean) => {
      socket.destroy();
      resolve(isAnswer);
    };
    // A firewall may swallow the question.
    socket.setTimeout(500, () => finish(false));
    socket.once('connect', () => finish(true)).once('error', () => finish(false));
  });
}

/** Binds the port, lets it go and answers its number. */
function bindFor(port: number, host: string): Promise<number> {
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
