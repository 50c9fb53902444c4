import type { GridFile } from '../lists/grid-file';
import { isInHand } from '../lists/sorted-files';

type Files = readonly GridFile[];

/** Who has sent off what he looks at, and has not scrolled since, finds it there again once it is done. */
export interface Waiting {
  scrollTop?: number;
}

interface View {
  scrollTop: number;
  /** The first file that was in view. */
  top: GridFile | undefined;
}

/**
 * The paths that work has taken to the front or brought back. None when files have come or gone as well, and null when
 * the view is to stand still.
 */
export function movedByWork(
  files: Files,
  last: Files,
  { scrollTop, top }: View,
  waiting: Waiting,
): ReadonlySet<string> | null {
  if (files.length !== last.length) return new Set();
  const wasInHand = new Map(last.map((file) => [file.path, isInHand(file)]));
  const moved = new Set(
    files.flatMap((file) => (wasInHand.get(file.path) === !isInHand(file) ? file.path : [])),
  );
  if (top && !isInHand(top) && moved.has(top.path)) waiting.scrollTop = scrollTop;
  return moved.size > 0 && waiting.scrollTop === scrollTop ? null : moved;
}
