import type { GridFile } from '../lists/grid-file';

type Files = readonly GridFile[];

/**
 * Whether files have begun or ended their work while none came or went. Work takes them to the front and brings each
 * back, so the offset leads to the same photos again.
 */
export function isMovedByWork(files: Files, last: Files): boolean {
  if (files.length !== last.length) return false;
  const [inWork, wereInWork] = [pathsInWork(files), pathsInWork(last)];
  return inWork.size !== wereInWork.size || [...inWork].some((path) => !wereInWork.has(path));
}

function pathsInWork(files: Files): Set<string> {
  return new Set(files.filter(({ processingState }) => processingState).map(({ path }) => path));
}
