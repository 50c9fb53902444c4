import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import type { GridFile } from '../../lists/grid-file';
import { createKeptScroll } from '../kept-scroll';
import { movedByWork } from '../moved-by-work';

/** Keeps the same files in view when others come and go above them. Costs nothing as long as none does. */
export function useKeptRows(
  box: RefObject<HTMLElement | null>,
  scrollTop: number,
  files: readonly GridFile[],
  rowHeight: number,
): void {
  const before = useRef(files);
  const [scroll] = useState(createKeptScroll);
  useLayoutEffect(() => {
    const last = before.current;
    before.current = files;
    const first = Math.floor(scrollTop / rowHeight);
    if (!box.current || scrollTop === 0 || last === files) return;
    const top = last[first];
    const moved = movedByWork(files, last);
    if (scroll.standsStill(scrollTop, top, moved) || top?.path === files[first]?.path) return;
    const shift = shiftBelow(first, last, files, moved);
    if (shift !== 0) scroll.move(box.current, scrollTop, scrollTop + shift * rowHeight);
  }, [box, scrollTop, files, rowHeight, scroll]);
}

/** By how many rows the files from this row on have moved. */
function shiftBelow(
  first: number,
  last: readonly GridFile[],
  files: readonly GridFile[],
  moved: ReadonlySet<string>,
): number {
  const rowOf = new Map(files.map(({ path }, row) => [path, row]));
  for (let row = first; row < last.length; row++) {
    const { path } = last[row]!;
    const now = rowOf.get(path);
    if (now === undefined) continue;
    // One without its neighbour may only have been sorted elsewhere.
    const isKept = moved.size > 0 ? !moved.has(path) : files[now + 1]?.path === last[row + 1]?.path;
    if (isKept) return now - row;
  }
  return 0;
}
