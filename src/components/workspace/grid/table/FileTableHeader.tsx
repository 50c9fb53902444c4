/*
 * Draws the heading row of the file table, with a sort button and a drag edge for the columns that
 * allow them. It holds no state: widths and sorting come in as props, and each click or drag goes
 * back to the parent through a callback, whose new props then redraw the row. The columns and
 * their limits come from TABLE_COLUMNS.
 */
import { ArrowDown, ArrowUp } from 'lucide-react';
import type { MouseEvent, PointerEvent, ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { GridViewState, SortField } from '../../../../lib/view/grid-view-state';
import { cn } from '../../../ui/cn';
import { useSortOptionLabels } from '../../lists/sort';
import { followDrag, swallowClickOfDrag } from '../pointer-drag';
import { clampColumnWidth, TABLE_COLUMNS, type TableColumn, type TableColumnId } from './table-columns';

type SortDirection = GridViewState['sortDirection'];

interface FileTableHeaderProps {
  widths: Record<TableColumnId, number>;
  sortField: SortField;
  sortDirection: SortDirection;
  onSortChange: (field: SortField, direction: SortDirection) => void;
  onSortDirectionChange: (direction: SortDirection) => void;
  onColumnResize: (id: TableColumnId, width: number) => void;
  onColumnReset: (id: TableColumnId) => void;
}

const ARIA_SORT = { asc: 'ascending', desc: 'descending' } as const;

export function FileTableHeader(props: FileTableHeaderProps): ReactElement {
  const { sortField, sortDirection, onSortChange, onSortDirectionChange } = props;
  const { t } = useTranslation('workspace');
  const sortLabels = useSortOptionLabels();
  const Arrow = sortDirection === 'asc' ? ArrowUp : ArrowDown;

  const sortBy = (field: SortField) => {
    // A click on the sorted column flips its direction; another column starts ascending, whatever
    // the direction was before.
    if (field === sortField) onSortDirectionChange(sortDirection === 'asc' ? 'desc' : 'asc');
    else onSortChange(field, 'asc');
  };

  return (
    <tr className="file-row">
      {TABLE_COLUMNS.map((column) => {
        const { id, label, align, sortField: field } = column;
        // Columns without a label get an empty cell, which keeps the headings in line with the
        // cells below. This also leaves `processing` without a button, although it has a sort
        // field.
        if (!label) return <td key={id} />;
        const isSorted = field === sortField;
        return (
          <th
            key={id}
            aria-sort={field && (isSorted ? ARIA_SORT[sortDirection] : 'none')}
            className={cn('file-heading', `cell-${align}`)}
          >
            {field && (
              <button
                type="button"
                className={cn('sort-button', isSorted && 'text-foreground')}
                title={sortLabels[field]}
                onClick={(event) => {
                  // Keeps the click from handlers further up, which would otherwise act on it as
                  // well.
                  event.stopPropagation();
                  sortBy(field);
                }}
              >
                <span className="truncate">{t(label)}</span>
                {isSorted && <Arrow size={12} className="flex-none" aria-hidden />}
              </button>
            )}
            {column.min < column.max && <ResizeHandle {...props} column={column} />}
          </th>
        );
      })}
    </tr>
  );
}

function ResizeHandle({
  column,
  widths,
  onColumnResize,
  onColumnReset,
}: FileTableHeaderProps & { column: TableColumn }): ReactElement {
  const { t } = useTranslation('workspace');
  const startResize = (press: PointerEvent) => {
    // Only the main button resizes.
    if (press.button !== 0) return;
    press.preventDefault();
    press.stopPropagation();
    // Taken once at the press, and every move is measured from it, so clamping does not add up.
    // With a start width of 80 and a maximum of 200, moving 150 px right gives 230, held at 200;
    // coming back to 100 px gives 180 at once.
    const startWidth = widths[column.id];
    followDrag((move) => {
      const width = startWidth + move.clientX - press.clientX;
      onColumnResize(column.id, clampColumnWidth(column, width));
    }, swallowClickOfDrag);
  };
  const reset = (event: MouseEvent) => {
    event.stopPropagation();
    // Sends no width: which one applies after a reset is up to the parent.
    onColumnReset(column.id);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: widths are set with the pointer
    <div
      className="column-edge"
      title={t('table.resizeHint')}
      onPointerDown={startResize}
      onDoubleClick={reset}
    />
  );
}
