import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactElement, type ReactNode, useRef } from 'react';
import type { ScheduleRow } from '../../lib/agencies/schedule-rules';

const SCHEDULE_ROW_HEIGHT = 24;
const SCHEDULE_LIST_MAX_HEIGHT = 240;

interface ScheduleRowListProps {
  rows: readonly ScheduleRow[];
  children: (row: ScheduleRow) => ReactNode;
}

/** The files of one agency and day, which may be thousands. Draws only those in view. */
export function ScheduleRowList({ rows, children }: ScheduleRowListProps): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => SCHEDULE_ROW_HEIGHT,
    overscan: 10,
  });
  return (
    <div ref={scroller} className="overflow-y-auto" style={{ maxHeight: SCHEDULE_LIST_MAX_HEIGHT }}>
      <ul className="relative" style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, start }) => {
          const row = rows[index]!;
          return (
            <li
              key={row.file_path}
              ref={virtualizer.measureElement}
              data-index={index}
              className="absolute inset-x-0 top-0"
              style={{ minHeight: SCHEDULE_ROW_HEIGHT, transform: `translateY(${start}px)` }}
            >
              {children(row)}
            </li>
          );
        })}
      </ul>
    </div>
  );
}
