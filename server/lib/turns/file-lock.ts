import { pathKey } from '../path-key';
import { createKeyedQueue } from './one-flight';

const files = createKeyedQueue();

/** Runs tasks of one file one after the other, in the order of the calls. A failed one does not stop the next. */
export function withFileLock<Result>(filePath: string, task: () => Promise<Result>): Promise<Result> {
  return files.run(pathKey(filePath), task);
}

/**
 * Waits until none of the files has a task any more, those included that come in meanwhile. Without `isMeant`,
 * which gets path keys, all files are.
 */
export function fileLocksFree(isMeant?: (key: string) => boolean): Promise<void> {
  return files.idle(isMeant);
}
