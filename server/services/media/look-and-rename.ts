import type { Stats } from 'node:fs';
import { Worker } from 'node:worker_threads';
import { errorText } from '../../lib/error-text';

/** A file as it was when a draft of it was made. */
export interface Original extends Pick<Stats, 'size' | 'mtimeMs'> {
  /** The number of its drive. */
  dev: number;
  /** Its own one, where others may have its size and time. Some drives give a file another one now and then. */
  number?: string;
}

/** What tells a file from others. */
type Fact = Exclude<keyof Original, 'dev'>;

interface Answer {
  differing: Fact[];
  error?: { message: string; code?: string; syscall?: string };
}

/** A text, so that it runs alike from the sources and from the bundle. It answers in the order it is asked. */
const THREAD = `
  const { parentPort } = require('node:worker_threads');
  const { renameSync, statSync } = require('node:fs');
  parentPort.on('message', ({ place, facts, number, draft }) => {
    try {
      // Linux and macOS let one program at a time change a folder, and making drafts changes it, too. A renaming that has to
      // wait for its turn after the look may replace the next photo. This one changes nothing, and waits before it.
      if (draft && process.platform !== 'win32') renameSync(draft, draft);
      const found = statSync(place);
      const differing = Object.keys(facts).filter((fact) => found[fact] !== facts[fact]);
      // The last look: the less lies between it and the renaming, the better.
      if (number !== undefined && statSync(place, { bigint: true }).ino !== number) differing.push('number');
      else if (draft && differing.length === 0) renameSync(draft, place);
      parentPort.postMessage({ differing });
    } catch ({ message, code, syscall }) {
      parentPort.postMessage({ differing: [], error: { message, code, syscall } });
    }
  });`;

interface Thread {
  worker: Worker;
  waiting: { resolve(differing: Fact[]): void; reject(error: Error): void }[];
}

/** By the numbers of the drives. */
const threads = new Map<number, Thread>();

/**
 * Gives what is different about the file at this place. If nothing is, the draft has taken it, when there is one. The
 * server does other work between two steps of its own, in which another program may give the name to the next photo, and
 * that would be lost. So a thread does both in one go. A share that does not answer holds it up, so each drive has one.
 */
export function lookAndRename(place: string, original: Original, draft?: string): Promise<Fact[]> {
  const { dev, size, mtimeMs, number } = original;
  const thread = threads.get(dev) ?? startThread(dev);
  return new Promise((resolve, reject) => {
    thread.waiting.push({ resolve, reject });
    thread.worker.ref();
    // Those of Windows are longer than ordinary numbers can be.
    const asked = number === undefined ? undefined : BigInt(number);
    thread.worker.postMessage({ place, facts: { size, mtimeMs }, number: asked, draft });
  });
}

function startThread(drive: number): Thread {
  const thread: Thread = { worker: new Worker(THREAD, { eval: true, execArgv: [] }), waiting: [] };
  threads.set(drive, thread);
  thread.worker.on('message', ({ differing, error }: Answer) => {
    const asked = thread.waiting.shift();
    // An idle one does not keep the program from ending.
    if (thread.waiting.length === 0) thread.worker.unref();
    if (error) asked?.reject(Object.assign(new Error(error.message), error));
    else asked?.resolve(differing);
  });
  thread.worker.on('error', (error) => {
    threads.delete(drive);
    const lost = Object.assign(new Error(`The file cannot be replaced now: ${errorText(error)}`), {
      code: 'EAGAIN',
    });
    for (const { reject } of thread.waiting.splice(0)) reject(lost);
  });
  return thread;
}
