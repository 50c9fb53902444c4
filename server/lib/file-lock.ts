import { pathKey } from './path-key';

/** The last task of each file that has any, by path key. */
const lastTasks = new Map<string, Promise<void>>();

/** Runs tasks of one file one after the other, in the order of the calls. A failed one does not stop the next. */
export function withFileLock<Result>(filePath: string, task: () => Promise<Result>): Promise<Result> {
  const key = pathKey(filePath);
  const running = (lastTasks.get(key) ?? Promise.resolve()).then(task);
  const forget = () => {
    if (lastTasks.get(key) === settled) lastTasks.delete(key);
  };
  const settled = running.then(forget, forget);
  lastTasks.set(key, settled);
  return running;
}

/**
 * Waits until none of the files has a task any more, those included that come in meanwhile. Without `isMeant`,
 * which gets path keys, all files are.
 */
export async function fileLocksFree(isMeant: (key: string) => boolean = () => true): Promise<void> {
  const tasks = () => [...lastTasks].flatMap(([key, task]) => (isMeant(key) ? [task] : []));
  for (let open = tasks(); open.length > 0; open = tasks()) await Promise.all(open);
}
