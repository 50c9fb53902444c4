import type { GridFile } from '../lists/grid-file';

type Files = readonly GridFile[];

/** The paths that work has taken to the front or brought back. None when files have come or gone as well. */
export function movedByWork(files: Files, last: Files): ReadonlySet<string> {
  if (files.length !== last.length) return new Set();
  const wasIdle = new Map(last.map(({ path, processingState }) => [path, !processingState]));
  const isMoved = ({ path, processingState }: GridFile) => wasIdle.get(path) === Boolean(processingState);
  return new Set(files.filter(isMoved).map(({ path }) => path));
}
