import { type RefObject, useLayoutEffect, useRef } from 'react';
import type { GridRow } from '../../lists/grid-rows';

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
 * Keeps the same photos in view when tiles change their size or number: by default the offset stays, and at
 * another size that shows quite other photos.
 */
export function useKeptPlace(
  box: RefObject<HTMLElement | null>,
  scrollTop: number,
  placed: PlacedRows,
): void {
  const before = useRef(placed);
  const place = useRef<Place>(undefined);
  useLayoutEffect(() => {
    const last = before.current;
    before.current = placed;
    const element = box.current;
    const isResized = last.offsets !== placed.offsets && last.rowOfPath.size === placed.rowOfPath.size;
    if (!element || !isResized || scrollTop === 0) return;

    if (place.current?.scrollTop !== scrollTop) place.current = placeAt(scrollTop, last);
    const row = place.current && placed.rowOfPath.get(place.current.path);
    if (!place.current || row === undefined) return;
    const top = placed.offsets[row]!;
    element.scrollTop = top + place.current.share * (placed.offsets[row + 1]! - top);
    place.current.scrollTop = element.scrollTop;
    // The rows for the new offset must be there before anything is painted; the browser's event comes after.
    element.dispatchEvent(new Event('scroll'));
  }, [box, scrollTop, placed]);
}

function placeAt(scrollTop: number, { rows, offsets }: PlacedRows): Place | undefined {
  const row = offsets.findLastIndex((offset) => offset <= scrollTop);
  const first = rows[row];
  if (first?.kind !== 'tiles') return undefined;
  const top = offsets[row]!;
  return { path: first.files[0]!.path, share: (scrollTop - top) / (offsets[row + 1]! - top), scrollTop };
}
