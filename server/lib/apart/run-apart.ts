import { errorText } from '../error-text';
import { startScript } from './script-process';

/*
 * Runs console programs from a small process of their own. Starting one holds the thread that does it, the longer the
 * larger its process is and the busier the machine, and the server has only one.
 */

export interface Run {
  program: string;
  args: readonly string[];
  /** In milliseconds. Then the program is killed. */
  timeout: number;
}

export interface Outcome {
  /** Why the program could not be started. */
  failure?: string;
  /** Null when it was killed. */
  code: number | null;
  stdout: Buffer;
  /** The beginning of it. */
  stderr: string;
}

/** The program could not run to its end, which says nothing about the files that it was given. */
export class RunLostError extends Error {}

interface Runner {
  run(run: Run): Promise<Outcome>;
  /** Together with all that it has started. */
  kill(): void;
}

let runner: Runner | undefined;

// It would end by itself, but a moment later than we do.
process.once('exit', () => runner?.kill());

/** Fails only with a `RunLostError`. The program may have begun twice. */
export async function runApart(run: Run): Promise<Outcome> {
  try {
    return await begin(run);
  } catch {
    return begin(run).catch((error) => {
      throw new RunLostError(`Cannot run programs: ${errorText(error)}`);
    });
  }
}

async function begin(run: Run): Promise<Outcome> {
  runner ??= startRunner();
  return runner.run(run);
}

function startRunner(): Runner {
  const isWindows = process.platform === 'win32';
  // Windows ends a process's children with it. Elsewhere only a group can be ended as a whole.
  const { child, ended } = startScript('run-programs.mjs', {
    serialization: 'advanced',
    detached: !isWindows,
  });
  const waiting = new Map<number, { resolve(outcome: Outcome): void; reject(error: Error): void }>();
  let lastId = 0;

  child.on('message', (answer) => {
    const { id, ...outcome } = answer as Outcome & { id: number };
    waiting.get(id)?.resolve(outcome);
    waiting.delete(id);
    if (waiting.size === 0) child.channel?.unref();
  });

  const self: Runner = {
    run: (run) =>
      new Promise((resolve, reject) => {
        lastId += 1;
        waiting.set(lastId, { resolve, reject });
        child.channel?.ref();
        child.send({ id: lastId, ...run }, () => {});
      }),
    kill() {
      if (isWindows) child.kill('SIGKILL');
      else if (child.pid !== undefined) killGroup(child.pid);
    },
  };
  void ended.then((reason) => {
    if (runner === self) runner = undefined;
    self.kill();
    for (const { reject } of waiting.values()) reject(new Error(reason));
  });
  return self;
}

function killGroup(leader: number): void {
  try {
    process.kill(-leader, 'SIGKILL');
  } catch {
    // Nothing of it is left.
  }
}
