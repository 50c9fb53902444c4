import { memo, type ReactElement } from 'react';
import { cn } from '../../../ui/cn';
import { type CellProps, TABLE_COLUMNS } from './table-columns';

interface FileTableRowProps extends CellProps {
  /** Its place in the list; the first is 0. */
  index: number;
  top: number;
  selected: boolean;
}

/** Hears no events: the table finds the row by its index. */
export const FileTableRow = memo(function FileTableRow(props: FileTableRowProps): ReactElement {
  const { file, index, top, selected, typeBadgeLabel, minKeywords, t } = props;
  return (
    <tr
      aria-rowindex={index + 2}
      aria-selected={selected}
      data-index={index}
      className={cn('file-row', index % 2 === 1 && 'file-row-odd', selected && 'file-row-selected')}
      style={{ top }}
    >
      {TABLE_COLUMNS.map(({ id, Cell }) => (
        <Cell key={id} file={file} typeBadgeLabel={typeBadgeLabel} minKeywords={minKeywords} t={t} />
      ))}
    </tr>
  );
});
