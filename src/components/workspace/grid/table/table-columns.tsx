/*
 * Describes each column of the file table in one place: its heading, width limits, sort field and
 * the component that draws its cell. Headings and rows both go through TABLE_COLUMNS, so a column
 * added there appears in both. The cells get the file and a few shared values as CellProps and
 * return a whole `td`. The width helpers combine the user's overrides with the defaults and limits
 * of the same list.
 */
import type { ReactElement } from 'react';
import { type AgencyKey, agencyKey, type TrackedAgency } from '../../../../../common/agencies/agencies';
import { agencyBadgeStatus } from '../../../../lib/agencies/statuses/file-status';
import { statusFacetWord } from '../../../../lib/agencies/statuses/status-facets';
import { wordReadiness } from '../../../../lib/files/readiness';
import { formatDuration } from '../../../../lib/text/format';
import type { Translate } from '../../../../lib/text/i18n';
import type { SortField } from '../../../../lib/view/grid-view-state';
import { cn } from '../../../ui/cn';
import { type GridFile, mediaBadgeInfo } from '../../lists/grid-file';
import { ProcessingBadge } from '../ProcessingBadge';
import { useThumbnail } from '../thumbnails/use-thumbnail';
import '../../../statuses/statuses.css';

export type TableColumnId =
  'thumb' | 'name' | 'type' | 'metadata' | 'duration' | 'size' | 'modified' | AgencyKey | 'processing';

/**
 * Every cell receives the same set and picks what it needs, so a row can draw its columns without
 * knowing them.
 */
export interface CellProps {
  file: GridFile;
  typeBadgeLabel?: string;
  /** How many keywords a file needs to be ready. */
  minKeywords: number;
  /**
   * Handed down, so that the cells need no translation hook of their own.
   */
  t: Translate;
}

export interface TableColumn {
  id: TableColumnId;
  /** The text of its heading, which also sorts. */
  label?: string;
  /** Widths are in px. */
  width: number;
  min: number;
  max: number;
  align: 'left' | 'center' | 'right';
  sortField?: SortField;
  /** Its `td` in the row of a file. */
  Cell: (props: CellProps) => ReactElement;
}

/**
 * The position in this list decides the place on screen, in the heading as in the rows. An entry
 * without a label has an empty heading, and one with equal `min` and `max` keeps its width.
 */
export const TABLE_COLUMNS: readonly TableColumn[] = [
  { id: 'thumb', width: 32, min: 32, max: 32, align: 'center', Cell: ThumbnailCell },
  {
    id: 'name',
    label: 'sort.name',
    width: 240,
    min: 80,
    max: 900,
    align: 'left',
    sortField: 'name',
    // The title carries the full name, since the cell cuts off what does not fit.
    Cell: ({ file }) => (
      <td className="cell-name truncate" title={file.name}>
        {file.name}
      </td>
    ),
  },
  {
    id: 'type',
    label: 'sort.type',
    width: 80,
    min: 48,
    max: 200,
    align: 'left',
    sortField: 'type',
    Cell: TypeCell,
  },
  {
    id: 'metadata',
    label: 'table.metadata',
    width: 32,
    min: 28,
    max: 72,
    align: 'center',
    sortField: 'ready',
    Cell: ReadinessCell,
  },
  {
    id: 'duration',
    label: 'table.duration',
    width: 56,
    min: 40,
    max: 120,
    align: 'right',
    sortField: 'duration',
    // Compared with undefined, so that a duration of 0 is still formatted. For anything but a
    // video the cell stays empty, yet the `td` must be there or the later cells would move up.
    Cell: ({ file: { mediaType, duration } }) => (
      <td className="cell-right">
        {mediaType === 'video' && duration !== undefined && formatDuration(duration)}
      </td>
    ),
  },
  {
    id: 'size',
    label: 'sort.size',
    width: 80,
    min: 56,
    max: 200,
    align: 'right',
    sortField: 'size',
    Cell: ({ file }) => <td className="cell-right">{formatTableFileSize(file.size)}</td>,
  },
  {
    id: 'modified',
    label: 'table.modified',
    width: 144,
    min: 80,
    max: 320,
    align: 'right',
    sortField: 'date',
    Cell: ({ file }) => <td className="cell-right truncate">{formatModifiedTime(file.modifiedTime)}</td>,
  },
  agencyColumn('adobe', 'adobe_status'),
  agencyColumn('shutterstock', 'ss_status'),
  agencyColumn('getty', 'getty_status'),
  {
    id: 'processing',
    width: 24,
    min: 24,
    max: 24,
    align: 'center',
    sortField: 'process',
    Cell: ({ file, t }) => (
      <td className="cell-center">
        {file.processingState && <ProcessingBadge state={file.processingState} variant="table" t={t} />}
      </td>
    ),
  },
];

/**
 * Called while TABLE_COLUMNS is being built, which works because function declarations are
 * hoisted; the same goes for the named cells below.
 */
function agencyColumn(agency: TrackedAgency, sortField: SortField): TableColumn {
  // The key and the agency name are two things: the key serves as column id and in the label,
  // while the status is looked up by the agency itself.
  const id = agencyKey(agency);
  return {
    id,
    label: `common:agency.${id}`,
    width: 80,
    min: 56,
    max: 200,
    align: 'center',
    sortField,
    Cell({ file, t }) {
      const status = agencyBadgeStatus(file, agency);
      // A file without a status for this agency gets a dash, so the place does not look as if it
      // were still loading.
      if (!status) return <td className="cell-center">—</td>;
      return (
        <td className={`cell-center status-text status-${status} truncate`}>{statusFacetWord(status, t)}</td>
      );
    },
  };
}

/**
 * Uses a hook, so it has to be rendered as a component, as the row does with `<Cell />`, and not
 * called as a plain function.
 */
function ThumbnailCell({ file }: CellProps): ReactElement {
  // The picture is put into this element through the ref. React must be given no children for it,
  // or the two would compete for its content.
  const { frame } = useThumbnail(file);
  return (
    <td className="cell-thumb">
      <div ref={frame} className="thumb" />
    </td>
  );
}

function TypeCell({ file, typeBadgeLabel }: CellProps): ReactElement {
  // The same label serves as text and as title, so a narrow column still reveals it in full.
  const type = mediaBadgeInfo(file, typeBadgeLabel).label;
  return (
    <td className="truncate" title={type}>
      {type}
    </td>
  );
}

/**
 * The dot says by colour alone what the label and title say in words. `minKeywords` goes into the
 * words only; the colour follows `metadataComplete`.
 */
function ReadinessCell({ file, minKeywords, t }: CellProps): ReactElement {
  const readiness = wordReadiness(file, minKeywords, t);
  return (
    <td className="cell-center">
      <span
        role="img"
        aria-label={readiness}
        title={readiness}
        className={cn('ready-dot', file.metadataComplete ? 'tile-mark-good' : 'tile-mark-bad')}
      />
    </td>
  );
}

/** Column id to px, for the columns that the user resized. */
export type ColumnWidths = Readonly<Record<string, number>>;

/**
 * Rounds first, then limits: for the type column 47.6 becomes 48, 20 is raised to 48 and 350 is
 * lowered to 200.
 */
export function clampColumnWidth({ min, max }: TableColumn, value: unknown): number {
  // Without this, NaN would pass through both Math.min and Math.max and come out as the width.
  if (typeof value !== 'number' || !Number.isFinite(value)) return min;
  return Math.min(max, Math.max(min, Math.round(value)));
}

export function resolveColumnWidths(overrides: ColumnWidths): Record<TableColumnId, number> {
  // Yields a width for every column in the list, so an empty set of overrides gives just the
  // defaults.
  const widths = TABLE_COLUMNS.map((column) => {
    const override = overrides[column.id];
    // Clamped on every read, so a width saved under other limits still ends up within the present
    // ones.
    return [column.id, override === undefined ? column.width : clampColumnWidth(column, override)];
  });
  return Object.fromEntries(widths) as Record<TableColumnId, number>;
}

function formatTableFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  // The unit is chosen before rounding, so one byte short of a megabyte reads "1024.0 KB", not
  // "1.0 MB".
  if (bytes < 1024 * 1024) return `${(bytes / 1024).toFixed(1)} KB`;
  return `${(bytes / 1024 / 1024).toFixed(1)} MB`;
}

// A formatter is slow to make, and each row needs both.
const dayFormat = new Intl.DateTimeFormat(undefined, { year: 'numeric', month: 'short', day: 'numeric' });
const clockFormat = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit' });

/**
 * Expects milliseconds since 1970, not seconds. Day and time are formatted apart and joined by a
 * space, which avoids the separator a locale would put between them.
 */
function formatModifiedTime(milliseconds: number): string {
  return `${dayFormat.format(milliseconds)} ${clockFormat.format(milliseconds)}`;
}
