import { resolve } from 'node:path';
import { normalizePath } from '../../../common/paths';

/** The last task of each file that has any, by path key. */
const lastTasks = new Map<string, Promise<void>>();

/** Runs tasks of one file one after the other, in the order of the calls. A failed one does not stop the next. */
export function withFileLock<Result>(filePath: string, task: () => Promise<Result>): Promise<Result> {
  const key = normalizePath(resolve(filePath));
  const running = (lastTasks.get(key) ?? Promise.resolve()).then(task);
  const forget = () => {
    if (lastTasks.get(key) === settled) lastTasks.delete(key);
  };
  const settled = running.then(forget, forget);
  lastTasks.set(key, settled);
  return running;
}

/** Waits until no file has a task any more, those included that come in meanwhile. */
export async function allFileLocksFree(): Promise<void> {
  while (lastTasks.size > 0) await Promise.all(lastTasks.values());
}
