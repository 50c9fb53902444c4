import { ruleFor } from '../../../common/library/folder-rules';
import { isKeyAtOrUnder, normalizePath } from '../../../common/paths';

/*
 * Four comparison forms of a path. They are not interchangeable: a key of one form never meets another's.
 * - `normalizePath` (common/paths), the server's key: runs of separators merged, a trailing one kept;
 * - `rootPathKey`, to tell what lies in what: runs merged, no trailing separator but that of a whole drive;
 * - `toPathKey`, for include rules: runs kept, trailing separators gone;
 * - `aiPathKey`, for running work: only the kind of separator and the letter case change.
 */

export function rootPathKey(path: string): string {
  const key = normalizePath(path).replace(/\/$/, '');
  return /^([a-z]:)?$/.test(key) ? `${key}/` : key;
}

export function toPathKey(path: string): string {
  return aiPathKey(path).replace(/\/+$/, '');
}

export function aiPathKey(path: string): string {
  return path.replaceAll('\\', '/').toLowerCase();
}

export function toNormalizedPathSet(paths: Iterable<string>): Set<string> {
  return new Set(Array.from(paths, normalizePath));
}

export function hasNormalizedPath(keys: ReadonlySet<string>, path: string): boolean {
  return keys.has(normalizePath(path));
}

/** What is left of a set of paths, each as it was stored. */
export function withoutNormalizedPaths(paths: ReadonlySet<string>, removed: Iterable<string>): Set<string> {
  const removedKeys = toNormalizedPathSet(removed);
  return new Set([...paths].filter((path) => !hasNormalizedPath(removedKeys, path)));
}

/** Keeps the first of several spellings of one folder. */
export function dedupePaths(paths: readonly string[]): string[] {
  const keys = paths.map(rootPathKey);
  return paths.filter((path, at) => keys.indexOf(rootPathKey(path)) === at);
}

// What lies in what

/** Whether the path is the folder or lies anywhere below it. */
export function isPathWithin(path: string, folder: string | null | undefined): boolean {
  return !!folder && isKeyAtOrUnder(rootPathKey(path), rootPathKey(folder));
}

/** Where a folder cannot be moved to: into itself, or where it is already. */
export function isSameInsideOrParent(folder: string, path: string): boolean {
  return isPathWithin(path, folder) || rootPathKey(path) === rootPathKey(parentFolderOf(folder));
}

/** Looks up the innermost of several roots around a path; of two for one folder the first. */
export function rootFinder<Root extends { path: string }>(
  roots: readonly Root[],
): (path: string) => Root | undefined {
  const innermostFirst = roots
    .map((root) => ({ root, key: rootPathKey(root.path) }))
    .sort((a, b) => b.key.length - a.key.length);
  return (path) => {
    const pathKey = rootPathKey(path);
    return innermostFirst.find(({ key }) => isKeyAtOrUnder(pathKey, key))?.root;
  };
}

/** The root as it is written in the list. */
export function findContainingRoot(path: string, roots: readonly string[]): string | null {
  return rootFinder(roots.map((root) => ({ path: root })))(path)?.path ?? null;
}

/** Each rule is a folder; one that begins with "!" excludes. A path that none covers is not included. */
export function isPathIncluded(path: string, rules: readonly string[]): boolean {
  return ruleFor(path, rules, toPathKey) === 'included';
}

// Pieces of a path, in its own spelling

export function segmentsOf(path: string): string[] {
  return path.split(/[\\/]/).filter(Boolean);
}

/** The last segment: the name of a file or folder. */
export function fileNameOf(path: string): string {
  return segmentsOf(path).at(-1) ?? path;
}

/** The parent of a file or folder at the top of a drive keeps its separator: "E:" alone is another place. */
export function parentFolderOf(path: string): string {
  const parent = path.replace(/[\\/]+[^\\/]+[\\/]*$/, '');
  const isTop = parent !== path && /^([a-z]:)?$/i.test(parent);
  return isTop ? parent + path.charAt(parent.length) : parent;
}

/** Every folder above the path, outermost first, and the path itself: what the tree opens to show it. */
export function folderPathPrefixes(path: string): string[] {
  const parent = parentFolderOf(path);
  return parent === path ? [path] : [...folderPathPrefixes(parent), path];
}

/** Goes on from a folder in that folder's own spelling. */
export function joinPath(folder: string, ...segments: string[]): string {
  const separator = folder.includes('\\') ? '\\' : '/';
  return [folder.replace(/[\\/]+$/, ''), ...segments].join(separator);
}

/** Where a path lies after its folder has moved; null when it was not in that folder. */
export function rebasePath(path: string | null, oldFolder: string, newFolder: string): string | null {
  if (path === null || !isPathWithin(path, oldFolder)) return null;
  const below = segmentsOf(path).slice(segmentsOf(oldFolder).length);
  return below.length ? joinPath(newFolder, ...below) : newFolder;
}

/** The same list when nothing in it has moved, so that nothing renders again. */
export function rebasePaths(paths: string[], oldFolder: string, newFolder: string): string[] {
  const rebased = paths.map((path) => rebasePath(path, oldFolder, newFolder) ?? path);
  return rebased.some((path, at) => path !== paths[at]) ? rebased : paths;
}

/** Paths from the system differ from the tree's in letter case and separators; rows are found by the tree's. */
export function pathInRootStyle(path: string, root: string): string {
  return rebasePath(path, root, root) ?? path;
}

/** The last two segments, which tell most folders apart. */
export function shortFolderLabel(path: string): string {
  return segmentsOf(path).slice(-2).join('/') || path;
}
