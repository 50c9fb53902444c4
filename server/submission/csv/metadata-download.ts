import { basename } from 'node:path';
import type { Database } from 'better-sqlite3';
import { parseList } from '../../../common/json';
import { readRowsOfFiles } from '../../services/storage/rows-of-files';
import { storedForm } from '../../services/storage/stored-paths';
import { type MetadataCsvRow, readStoredRows } from './agency-csv-metadata';
import { BYTE_ORDER_MARK, buildCsvLine, yesOrNo } from './csv-primitives';

const CSV_COLUMNS = [
  'filename',
  'title',
  'description',
  'keywords',
  'category',
  'country',
  'copyright',
  'creator',
  'editorial',
  'ai_generated',
  'illustration',
  'adobe_stock_id',
  'shutterstock_stock_id',
  'metadata_complete',
];

/** What the index knows of the files, for a spreadsheet and not for an agency. The marks are the files' own. */
export function buildMetadataDownload(db: Database, paths: readonly string[]): string {
  const stored = readStoredRows(db, paths);
  const adobeIdAt = readFileIds(db, paths, 'adobe_submissions');
  const shutterIdAt = readFileIds(db, paths, 'shutter_submissions');
  const rows = paths.map((path, place) =>
    cellsOf(basename(path), stored.get(path), [adobeIdAt(place), shutterIdAt(place)]),
  );
  return BYTE_ORDER_MARK + [CSV_COLUMNS, ...rows].map(buildCsvLine).join('\n');
}

function cellsOf(filename: string, row: MetadataCsvRow | undefined, agencyIds: string[]): string[] {
  // Keywords that are no list are shown as they are stored, so that nothing of them is lost.
  const keywords = parseList(row?.keywords)?.join('; ') ?? row?.keywords;
  const required = [row?.title, row?.description, keywords];
  const texts = [...required, row?.category, row?.country, row?.copyright, row?.creator];
  const marks = [row?.editorial, row?.ai_generated, row?.illustration];
  return [
    filename,
    ...texts.map((text) => text ?? ''),
    ...marks.map((mark) => yesOrNo(Boolean(mark))),
    ...agencyIds,
    yesOrNo(required.every((text) => text?.trim())),
  ];
}

function readFileIds(
  db: Database,
  paths: readonly string[],
  table: 'adobe_submissions' | 'shutter_submissions',
): (place: number) => string {
  const rowsAt = readRowsOfFiles<{ file_id: string | number | null }>(
    db,
    paths.map(storedForm),
    'file_id',
    `${table} ON file_path = asked.value`,
  );
  return (place) => String(rowsAt(place)[0]?.file_id ?? '');
}
