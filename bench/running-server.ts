import { fork } from 'node:child_process';
import { once } from 'node:events';
import { request as requestPlain } from 'node:http';
import { request as requestSecure } from 'node:https';
import { join } from 'node:path';
import { atEnd } from './endings';

export interface ServerState {
  /** The longest time since the last question in which the server answered nobody, in milliseconds. */
  longestHold: number;
  /** In bytes. */
  memory: number;
}

export interface BenchServer {
  /** With a slash at its end. */
  address: string;
  ask(method: 'GET' | 'POST' | 'PUT' | 'PATCH', path: string, body?: object): Promise<Buffer>;
  state(): Promise<ServerState>;
  /** From now on the steps of jobs do no work. */
  makeRunsInstant(): Promise<void>;
}

/** Starts the server on a library below the current HOME. With `pageFolder` it serves the page too, over HTTPS. */
export async function startServer(pageFolder?: string): Promise<BenchServer> {
  const program = fork(join(import.meta.dirname, 'served.js'), pageFolder ? [pageFolder] : [], {
    execArgv: ['--enable-source-maps'],
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  atEnd(async () => {
    if (program.exitCode !== null) return;
    const ended = once(program, 'exit');
    program.disconnect();
    await ended;
  });
  const answer = async () => (await once(program, 'message'))[0];
  const { port } = (await answer()) as { port: number };
  const address = `${pageFolder ? 'https' : 'http'}://localhost:${port}/`;
  return {
    address,
    ask: (method, path, body) => ask(method, new URL(path, address), body),
    state() {
      program.send('state');
      return answer() as Promise<ServerState>;
    },
    async makeRunsInstant() {
      program.send('instant-runs');
      await answer();
    },
  };
}

/** Without the comforts of `fetch`, whose work for a large answer would count as the server's. */
function ask(method: string, address: URL, body?: object): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const request = address.protocol === 'https:' ? requestSecure : requestPlain;
    const headers = { 'Content-Type': 'application/json' };
    // The server signs its certificate itself.
    const question = request(address, { method, headers, rejectUnauthorized: false }, (answer) => {
      const parts: Buffer[] = [];
      answer.on('data', (part) => parts.push(part));
      answer.on('error', reject);
      answer.on('end', () => {
        const whole = Buffer.concat(parts);
        const isDone = answer.statusCode! < 300;
        if (isDone) resolve(whole);
        else reject(new Error(`${method} ${address}: ${answer.statusCode} ${whole}`));
      });
    });
    question.on('error', reject);
    question.end(body && JSON.stringify(body));
  });
}
