/**
 * The one comparison form of a path. Users, the page, the system and the database spell the same folder
 * in different ways; compare and key by this, but store and show the path as it was written.
 * Keys are also kept across runs, so the rule must never change.
 */
export function normalizePath(path: string): string {
  // Matches only the runs that are not a single "/" already, so most paths cost one scan and no copy.
  return path.replace(/\\[\\/]*|\/[\\/]+/g, '/').toLowerCase();
}

export function normalizePathsEqual(a: string, b: string): boolean {
  return normalizePath(a) === normalizePath(b);
}

/** Whether `childKey` lies strictly below `ancestorKey`. Both are path keys already. */
export function isDescendantKey(childKey: string, ancestorKey: string): boolean {
  if (!childKey.startsWith(ancestorKey) || childKey.length === ancestorKey.length) return false;
  return ancestorKey.endsWith('/') || childKey[ancestorKey.length] === '/';
}

export function isKeyAtOrUnder(key: string, ancestorKey: string): boolean {
  return key === ancestorKey || isDescendantKey(key, ancestorKey);
}

interface KeyStore {
  keys(): Iterable<string>;
  delete(key: string): boolean;
}

/** Removes a whole subtree from a set of path keys, or a map keyed by them; tells how many went. */
export function deleteKeysAtOrUnder(store: KeyStore, ancestorKey: string): number {
  const doomed = [...store.keys()].filter((key) => isKeyAtOrUnder(key, ancestorKey));
  for (const key of doomed) store.delete(key);
  return doomed.length;
}

/**
 * Stands in the path of a deleted file, so that nothing said of it reaches the next one of its name. The file's number may
 * follow, after a hyphen.
 */
export const DELETED_FOLDER = '.deleted';

/** The path that a file had, for whoever is to see it. */
export function pathBeforeDeletion(path: string): string {
  return path.replace(/(?<=[\\/])\.deleted(-\d+)?[\\/]/g, '');
}
