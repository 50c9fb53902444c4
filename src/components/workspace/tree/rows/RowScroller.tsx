import { defaultRangeExtractor, useVirtualizer, type Virtualizer } from '@tanstack/react-virtual';
import {
  type CSSProperties,
  type ReactElement,
  type ReactNode,
  type Ref,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
} from 'react';
import { ScrollArea } from '../../../ui/display';
import { ROW_HEIGHTS, type TreeRow } from './tree-rows';

export interface RowScrollerProps {
  rows: readonly TreeRow[];
  /** Rows that are in the page even out of view: they hold the focus or a drag, or lead to the open folder. */
  isKept: (row: TreeRow) => boolean;
  /** The row that stays where it is on screen when rows above it come or go. */
  steadyKey: string | null;
  /** Tells lists apart. */
  name: string;
  /** Told the folders whose subfolders are in view, or nearly. */
  onFoldersInView: (name: string, folders: string[]) => void;
  renderRow: (row: TreeRow, isScrolling: boolean) => ReactNode;
  ref?: Ref<HTMLDivElement>;
  className?: string;
  style?: CSSProperties;
}

/** Scrolls through rows of which only those in view are in the page. */
export function RowScroller({
  rows,
  isKept,
  steadyKey,
  name,
  onFoldersInView,
  renderRow,
  ref,
  className,
  style,
}: RowScrollerProps): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  useImperativeHandle(ref, () => scroller.current as HTMLDivElement, []);
  const kept = useMemo(() => rows.flatMap((row, at) => (isKept(row) ? [at] : [])), [rows, isKept]);
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: (at) => ROW_HEIGHTS[rowAt(rows, at).kind],
    getItemKey: useCallback((at: number) => rowAt(rows, at).key, [rows]),
    overscan: 12,
    rangeExtractor: (range) => [...new Set([...defaultRangeExtractor(range), ...kept])].sort((a, b) => a - b),
  });
  useSteadyRows(virtualizer, rows, steadyKey);
  useFoldersInView(virtualizer, rows, name, onFoldersInView);

  return (
    <ScrollArea ref={scroller} className={className} style={style} tabIndex={-1} role="group">
      <div className="relative" role="none" style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, key, start, size }) => (
          <div key={key} role="none" className="absolute inset-x-0" style={{ top: start, height: size }}>
            {renderRow(rowAt(rows, index), virtualizer.isScrolling)}
          </div>
        ))}
      </div>
    </ScrollArea>
  );
}

function rowAt(rows: readonly TreeRow[], at: number): TreeRow {
  return rows[at] as TreeRow;
}

type Rows = Virtualizer<HTMLDivElement, Element>;

/**
 * Lists of subfolders arrive while the reader scrolls, and closing one branch can close another above it. What
 * is looked at must not jump for that.
 */
function useSteadyRows(virtualizer: Rows, rows: readonly TreeRow[], steadyKey: string | null): void {
  const seen = useRef<{ key: string; top: number }[]>([]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only other rows move anything
  useLayoutEffect(() => {
    const scroller = virtualizer.scrollElement;
    if (!scroller || scroller.scrollTop === 0) return;
    const places = new Map(rows.map(({ key }, at) => [key, at]));
    const steady = seen.current.find(({ key }) => places.has(key));
    const place = steady && virtualizer.measurementsCache[places.get(steady.key) ?? -1];
    if (place) scroller.scrollTop = place.start - steady.top;
  }, [rows]);

  useLayoutEffect(() => {
    // What the list knows already; asking the page would make it lay everything out once more.
    const top = virtualizer.scrollOffset ?? 0;
    const bottom = top + (virtualizer.scrollRect?.height ?? 0);
    const inView = virtualizer
      .getVirtualItems()
      .filter(({ start, end }) => start >= top && end <= bottom)
      .map(({ key, start }) => ({ key: String(key), top: start - top }));
    seen.current = inView.toSorted((a, b) => Number(b.key === steadyKey) - Number(a.key === steadyKey));
  });
}

const ROWS_PER_PAGE = 60;
const QUIET_MS = 100;

/** Goes by whole pages of rows, so that scrolling does not ask for something new with every row. */
function useFoldersInView(
  virtualizer: Rows,
  rows: readonly TreeRow[],
  name: string,
  onFoldersInView: RowScrollerProps['onFoldersInView'],
): void {
  const firstPage = Math.floor((virtualizer.range?.startIndex ?? 0) / ROWS_PER_PAGE);
  const lastPage = Math.floor((virtualizer.range?.endIndex ?? 0) / ROWS_PER_PAGE);
  useEffect(() => {
    const inView = rows.slice(firstPage * ROWS_PER_PAGE, (lastPage + 1) * ROWS_PER_PAGE);
    const parents = inView.flatMap((row) => (row.kind === 'subfolder' ? [row.parent] : []));
    const timer = setTimeout(() => onFoldersInView(name, [...new Set(parents)]), QUIET_MS);
    return () => clearTimeout(timer);
  }, [rows, firstPage, lastPage, name, onFoldersInView]);
}
