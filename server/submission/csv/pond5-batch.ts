import { basename } from 'node:path';
import type { Database } from 'better-sqlite3';
import type { OutsideFolder } from '../../../common/agencies/csv-export';
import { readCsvMetadata } from './agency-csv-metadata';
import { selectInFolder } from './folder-selection';
import type { Pond5CsvRow } from './formats/pond5';
import { pond5RowFromMetadata } from './pond5-rows';

interface Pond5Batch {
  rows: Pond5CsvRow[];
  skipped: (OutsideFolder | { path: string; reason: 'no metadata to apply' })[];
}

/** The rows that a run applies. An empty one is left out: it would blank what was entered on Pond5 itself. */
export function buildPond5Rows(
  db: Database,
  folder: string,
  files: readonly string[],
  defaultCountry: string,
  pick?: 'commercial' | 'editorial',
): Pond5Batch {
  const { accepted, skipped } = selectInFolder(folder, files);
  const stored = readCsvMetadata(db, accepted, 'pond5', pick);
  const batch: Pond5Batch = { rows: [], skipped };
  for (const path of accepted) {
    const row = pond5RowFromMetadata(basename(path), stored.get(path), defaultCountry);
    if (row.title.trim() || row.description.trim() || row.keywords.length > 0) batch.rows.push(row);
    else batch.skipped.push({ path, reason: 'no metadata to apply' });
  }
  return batch;
}
