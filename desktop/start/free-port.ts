import { connect, createServer } from 'node:net';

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
