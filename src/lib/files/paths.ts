import { folderKey, isKeyAtOrUnder, normalizePath } from '../../../common/paths';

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
  const keys = paths.map(folderKey);
  return paths.filter((path, at) => keys.indexOf(folderKey(path)) === at);
}

// What lies in what

/** Whether the path is the folder or lies anywhere below it. */
export function isPathWithin(path: string, folder: string | null | undefined): boolean {
  return !!folder && isKeyAtOrUnder(folderKey(path), folderKey(folder));
}

/** Where a folder cannot be moved to: into itself, or where it is already. */
export function isSameInsideOrParent(folder: string, path: string): boolean {
  return isPathWithin(path, folder) || folderKey(path) === folderKey(parentFolderOf(folder));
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
