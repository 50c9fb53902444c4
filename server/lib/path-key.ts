import { resolve, sep } from 'node:path';
import { normalizePath } from '../../common/paths';

/** The key under which all spellings of one file or folder meet, relative ones included. */
export function pathKey(path: string): string {
  return normalizePath(resolve(path));
}

/**
 * Whether a path is the folder or lies in it. Letter case plays no part, since on most disks it makes no other
 * folder. Only the system's own separators count: elsewhere a backslash may be part of a name.
 */
export function isAtOrBelow(path: string, folder: string): boolean {
  const [target, root] = [resolve(path).toLowerCase(), resolve(folder).toLowerCase()];
  return target === root || target.startsWith(root.endsWith(sep) ? root : root + sep);
}
