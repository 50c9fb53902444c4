import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { filesIn, type GridRow } from '../../lists/grid-rows';
import { createKeptScroll } from '../kept-scroll';
import { movedByWork } from '../moved-by-work';

interface PlacedRows {
  rows: readonly GridRow[];
  offsets: readonly number[];
  rowOfPath: ReadonlyMap<string, number>;
}

interface Place {
  path: string;
  /** How much of its row has left the view, as a share of the row. */
  share: number;
  /** The scroll offset that belongs to this place. Any other means that the user has scrolled since. */
  scrollTop: number;
}

/**
 * Keeps the same photos in view when tiles change their size or number, and when others come and go above them: by
 * default the offset stays, and then shows quite other photos.
 */
export function useKeptPlace(
  box: RefObject<HTMLElement | null>,
  scrollTop: number,
  placed: PlacedRows,
): void {
  const before = useRef(placed);
  const place = useRef<Place>(undefined);
  const [scroll] = useState(createKeptScroll);
  useLayoutEffect(() => {
    const last = before.current;
    before.current = placed;
    const element = box.current;
    if (!element || last.offsets === placed.offsets || scrollTop === 0) return;
    const [top] = filesIn(last.rows[last.offsets.findLastIndex((offset) => offset <= scrollTop)]);
    const moved = movedByWork(placed.rows.flatMap(filesIn), last.rows.flatMap(filesIn));
    if (scroll.standsStill(scrollTop, top, moved)) {
      place.current = undefined;
      return;
    }

    const { rowOfPath, offsets } = placed;
    const isKept = (path: string) =>
      moved.size > 0
        ? !moved.has(path)
        : // One without its neighbour may only have been sorted elsewhere.
          rowOfPath.has(path) && nextTo(path, placed) === nextTo(path, last);
    if (place.current?.scrollTop !== scrollTop || !isKept(place.current.path)) {
      place.current = placeAt(scrollTop, last, isKept);
    }
    const row = place.current && rowOfPath.get(place.current.path);
    if (!place.current || row === undefined) return;
    const rowTop = offsets[row]!;
    scroll.move(element, scrollTop, rowTop + place.current.share * (offsets[row + 1]! - rowTop));
    place.current.scrollTop = element.scrollTop;
  }, [box, scrollTop, placed, scroll]);
}

/** The place of the first photo in view that is kept. */
function placeAt(
  scrollTop: number,
  { rows, offsets }: PlacedRows,
  isKept: (path: string) => boolean,
): Place | undefined {
  const first = offsets.findLastIndex((offset) => offset <= scrollTop);
  for (let at = first; at < rows.length; at++) {
    const file = filesIn(rows[at]).find(({ path }) => isKept(path));
    const top = offsets[at]!;
    if (file) return { path: file.path, share: (scrollTop - top) / (offsets[at + 1]! - top), scrollTop };
  }
  return undefined;
}

function nextTo(path: string, { rows, rowOfPath }: PlacedRows): string | undefined {
  const row = rowOfPath.get(path) ?? -1;
  const files = filesIn(rows[row]);
  const next = files[files.findIndex((file) => file.path === path) + 1] ?? filesIn(rows[row + 1])[0];
  return next?.path;
}
