import type { ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import { errorText } from '../../lib/error-text';
import { getLogger } from '../../lib/logger/registry';
import { spawnConsole } from '../../lib/process-gateway';
import { pollUntil } from '../../lib/waits';
import { endWithThisProgram } from '../core/tether';
import type { SpawnPlan } from './spawn-plan';

export interface RouterProcess {
  pid?: number;
  isRunning(): boolean;
  /** It could not be started, or ended with a code other than 0. */
  hasFailed(): boolean;
  /** The end of its error output, in one line. */
  lastWords(): string;
}

const LINES_KEPT = 40;
const LINES_REPORTED = 3;
const EXIT_WAIT_MS = 10_000;
const EXIT_GRACE_MS = 8000;

/** Never throws: a program that cannot be started is one that has failed. */
export function spawnRouter({ command, args, env }: SpawnPlan): RouterProcess {
  const log = getLogger('ai');
  const tail: string[] = [];
  let failed = false;
  let child: ChildProcess | undefined;
  const onError = (error: unknown) => {
    failed = true;
    log.warn(`llamacpp: spawn error: ${errorText(error)}`);
  };

  log.info(`llamacpp: spawning ${[command, ...args].join(' ')}`);
  try {
    child = spawnConsole(command, args, {
      stdio: ['ignore', 'ignore', 'pipe'],
      env: { ...process.env, ...env },
    }).on('error', onError);
    endWithThisProgram(child);
    // Not at "exit", when its last words may still be on their way.
    child.once('close', (code) => {
      if (code) failed = true;
    });
    // Read for its whole life: it writes for every request, and a full pipe would stall it.
    createInterface({ input: child.stderr! }).on('line', (line) => {
      if (line.trim() !== '' && tail.push(line) > LINES_KEPT) tail.shift();
    });
  } catch (error) {
    onError(error);
  }
  return {
    pid: child?.pid,
    isRunning: () => child?.exitCode === null && child.signalCode === null,
    hasFailed: () => failed,
    lastWords: () => tail.slice(-LINES_REPORTED).join(' | '),
  };
}

/** Asks a process to end, forces one that will not, and waits until it has let go of its port and its files. Never fails. */
export async function endProcess(pid: number, graceMs = EXIT_GRACE_MS): Promise<void> {
  const endsOn = async (signal: NodeJS.Signals, timeoutMs: number) =>
    !signalProcess(pid, signal) ||
    (await pollUntil(() => !signalProcess(pid, 0), { everyMs: 50, timeoutMs })).outcome === 'done';
  // Its record is cleared next: a frozen one would keep the port and gigabytes of memory, as nobody's.
  if (!(await endsOn('SIGTERM', graceMs))) await endsOn('SIGKILL', EXIT_WAIT_MS - graceMs);
}

function signalProcess(pid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, signal);
  } catch {
    return false;
  }
}
