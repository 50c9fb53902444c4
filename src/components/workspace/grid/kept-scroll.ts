import type { GridFile } from '../lists/grid-file';
import { isInHand } from '../lists/sorted-files';

/**
 * Moves the scroll offset of a view for the user. Who has sent off what he looks at, and has not scrolled since, finds
 * it there again once it is done.
 */
export function createKeptScroll() {
  let waitsAt: number | undefined;
  return {
    /** Whether the view keeps its offset while work moves these files. `top` is the first file that was in view. */
    standsStill(scrollTop: number, top: GridFile | undefined, moved: ReadonlySet<string>): boolean {
      if (top && !isInHand(top) && moved.has(top.path)) waitsAt = scrollTop;
      return moved.size > 0 && waitsAt === scrollTop;
    },

    move(box: HTMLElement, from: number, to: number): void {
      box.scrollTop = to;
      // The browser may have limited it.
      if (waitsAt === from) waitsAt = box.scrollTop;
      // The rows for the new offset must be there before anything is painted; the browser's event comes after.
      box.dispatchEvent(new Event('scroll'));
    },
  };
}
