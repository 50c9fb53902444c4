import type { GridFile } from '../lists/grid-file';
import { isInHand } from '../lists/sorted-files';

type Files = readonly GridFile[];

/** The paths that work has taken to the front or brought back. None when files have come or gone as well. */
export function movedByWork(files: Files, last: Files): ReadonlySet<string> {
  if (files.length !== last.length) return new Set();
  const wasInHand = new Map(last.map((file) => [file.path, isInHand(file)]));
  const isMoved = (file: GridFile) => wasInHand.get(file.path) === !isInHand(file);
  return new Set(files.filter(isMoved).map(({ path }) => path));
}
