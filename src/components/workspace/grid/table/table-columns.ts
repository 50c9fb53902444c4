/*
 * Defines the columns of the file table with their default widths, limits and sort fields, and
 * turns stored widths and raw file values into what is displayed. Widths set by the user are kept
 * apart as overrides, and resolveColumnWidths lays them over the defaults, passing each through
 * clampColumnWidth.
 */
import type { AgencyKey } from '../../../../../common/agencies/agencies';
import type { SortField } from '../../../../lib/view/grid-view-state';

export type TableColumnId =
  'thumb' | 'name' | 'type' | 'metadata' | 'duration' | 'size' | 'modified' | AgencyKey | 'processing';

export interface TableColumn {
  id: TableColumnId;
  /** The text of its heading, which also sorts. */
  label?: string;
  /** Widths are in px. */
  width: number;
  /**
   * Equal `min` and `max` mark a column of fixed width, such as `thumb` with 32 and 32.
   */
  min: number;
  max: number;
  align: 'left' | 'center' | 'right';
  sortField?: SortField;
}

/**
 * The order here is the order of the columns on screen.
 */
export const TABLE_COLUMNS: readonly TableColumn[] = [
  { id: 'thumb', width: 32, min: 32, max: 32, align: 'center' },
  { id: 'name', label: 'sort.name', width: 240, min: 80, max: 900, align: 'left', sortField: 'name' },
  { id: 'type', label: 'sort.type', width: 80, min: 48, max: 200, align: 'left', sortField: 'type' },
  {
    id: 'metadata',
    label: 'table.metadata',
    width: 32,
    min: 28,
    max: 72,
    align: 'center',
    sortField: 'ready',
  },
  {
    id: 'duration',
    label: 'table.duration',
    width: 56,
    min: 40,
    max: 120,
    align: 'right',
    sortField: 'duration',
  },
  { id: 'size', label: 'sort.size', width: 80, min: 56, max: 200, align: 'right', sortField: 'size' },
  {
    id: 'modified',
    label: 'table.modified',
    width: 144,
    min: 80,
    max: 320,
    align: 'right',
    sortField: 'date',
  },
  agencyColumn('adobe', 'adobe_status'),
  agencyColumn('shutter', 'ss_status'),
  agencyColumn('getty', 'getty_status'),
  { id: 'processing', width: 24, min: 24, max: 24, align: 'center', sortField: 'process' },
];

/**
 * Has to stay a function declaration: TABLE_COLUMNS above calls it while the module loads, before
 * a `const` in this place would be set.
 */
function agencyColumn(id: AgencyKey, sortField: SortField): TableColumn {
  return { id, label: `common:agency.${id}`, width: 80, min: 56, max: 200, align: 'center', sortField };
}

/** Column id to px, for the columns that the user resized. */
export type ColumnWidths = Readonly<Record<string, number>>;

export function clampColumnWidth({ min, max }: TableColumn, value: unknown): number {
  // Takes any value, so text, NaN and infinities end at the minimum instead of spreading into the
  // layout.
  if (typeof value !== 'number' || !Number.isFinite(value)) return min;
  return Math.min(max, Math.max(min, Math.round(value)));
}

export function resolveColumnWidths(overrides: ColumnWidths): Record<TableColumnId, number> {
  const widths = TABLE_COLUMNS.map((column) => {
    // Going by the columns and not by the overrides drops ids that no column has.
    const override = overrides[column.id];
    // Only a missing override gives the default. One that is present but unusable, such as null,
    // gives the minimum.
    return [column.id, override === undefined ? column.width : clampColumnWidth(column, override)];
  });
  // The compiler does not check this cast; it holds only as long as TABLE_COLUMNS has an entry for
  // every TableColumnId.
  return Object.fromEntries(widths) as Record<TableColumnId, number>;
}

/**
 * Steps are of 1024: 1023 gives "1023 B" and 1536 gives "1.5 KB". There is no unit above MB, so 5
 * × 1024³ bytes read "5120.0 MB".
 */
export function formatTableFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 * 1024) return `${(bytes / 1024).toFixed(1)} KB`;
  return `${(bytes / 1024 / 1024).toFixed(1)} MB`;
}

// A formatter is slow to make, and each row needs both.
const dayFormat = new Intl.DateTimeFormat(undefined, { year: 'numeric', month: 'short', day: 'numeric' });
/**
 * Undefined as the locale means that of the browser.
 */
const clockFormat = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit' });

export function formatModifiedTime(milliseconds: number): string {
  return `${dayFormat.format(milliseconds)} ${clockFormat.format(milliseconds)}`;
}
