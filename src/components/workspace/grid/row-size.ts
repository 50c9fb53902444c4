import { useEffect, useEffectEvent, useState } from 'react';
import type { GridViewState } from '../../../lib/view/grid-view-state';
import { fillingThumbSize, gridGeometry, mostColumnsIn, thumbSizeForColumns } from '../lists/grid-rows';

export interface RowSizeProps {
  thumbSize: number;
  onThumbSizeChange: (size: number) => void;
  /** What the grid reports of itself, 0 while it is not on the page. */
  columns: number;
  gridWidth?: number;
  /** The number of thumbnails in a row is held whatever the width. */
  locked?: boolean;
  lockedCount?: number;
  maxLockedCount?: number;
  onLockedCountChange?: (count: number) => void;
}

export interface RowSize {
  /** Thumbnails in a row, as they are or are about to be. */
  count: number;
  sliderCount: number;
  highest: number;
  /** Applied once the steps have come to rest. */
  step: (by: number) => void;
  /** Applied when the slider is released. */
  drag: (count: number) => void;
  release: () => void;
}

/** Laying out thousands of thumbnails at each step of a quick series would make it stutter. */
export const SLIDER_COMMIT_DELAY_MS = 800;

interface Adjustment {
  count: number;
  /** Null while the slider is held. */
  delay: number | null;
}

export function useRowSize(props: RowSizeProps): RowSize {
  const { thumbSize, onThumbSizeChange, columns, gridWidth = 0 } = props;
  const { locked = false, lockedCount = 6, maxLockedCount = 20, onLockedCountChange } = props;
  const [adjustment, setAdjustment] = useState<Adjustment | null>(null);

  const highest = locked ? Math.max(1, maxLockedCount) : mostColumns(gridWidth);
  const computed = gridWidth > 0 ? gridGeometry(gridWidth, thumbSize).columns : columns;
  const start = locked ? lockedCount : columns;
  const within = (count: number) => Math.min(highest, Math.max(1, count));

  const apply = useEffectEvent(() => {
    if (!adjustment) return;
    setAdjustment(null);
    if (locked) onLockedCountChange?.(adjustment.count);
    else if (gridWidth > 0) onThumbSizeChange(thumbSizeForColumns(gridWidth, adjustment.count));
  });
  useEffect(() => {
    if (!adjustment || adjustment.delay === null) return;
    const timer = setTimeout(() => apply(), adjustment.delay);
    return () => clearTimeout(timer);
  }, [adjustment]);

  return {
    count: adjustment?.count ?? (locked ? lockedCount : computed),
    sliderCount: within(adjustment?.count ?? start),
    highest,
    step: (by) =>
      setAdjustment((last) => ({
        count: within((last?.count ?? start) + by),
        delay: SLIDER_COMMIT_DELAY_MS,
      })),
    drag: (count) => setAdjustment({ count, delay: null }),
    release: () => setAdjustment((last) => last && { ...last, delay: 0 }),
  };
}

// Holding the number of thumbnails in a row

/** Offered while no grid knows its width. */
const UNMEASURED_MOST_COLUMNS = 20;

/** What a grid reports of itself; zeros until it is on the page. */
export interface GridMeasure {
  columns: number;
  width: number;
}

type RowLock = Pick<GridViewState, 'gridLocked' | 'gridLockedCount' | 'thumbSize'>;

/** What changes in the view. Unlocking takes over the size on screen, so that the grid does not jump. */
export function toggleGridLock({ gridLocked }: RowLock, { columns, width }: GridMeasure): Partial<RowLock> {
  if (columns <= 0) return {};
  if (!gridLocked) return { gridLocked: true, gridLockedCount: columns };
  if (width <= 0) return { gridLocked: false };
  return { gridLocked: false, thumbSize: fillingThumbSize(width, columns) };
}

/** The most thumbnails in a row that can be asked for. */
export function mostColumns(width: number): number {
  return width > 0 ? mostColumnsIn(width) : UNMEASURED_MOST_COLUMNS;
}

/** The window is too narrow for the locked count. */
export function isRowClamped(
  { gridLocked, gridLockedCount }: Omit<RowLock, 'thumbSize'>,
  columns: number,
): boolean {
  return gridLocked && columns > 0 && columns < gridLockedCount;
}
