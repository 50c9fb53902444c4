import type { Database } from 'better-sqlite3';
import type { OutsideFolder } from '../../../common/agencies/csv-export';
import { type CsvFile, describeFiles, isTextless } from './csv-file';
import { selectInFolder } from './folder-selection';
import { withPond5Country } from './pond5-rows';

interface Pond5Batch {
  rows: CsvFile[];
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
  const batch: Pond5Batch = { rows: [], skipped };
  for (const file of describeFiles(db, accepted, 'pond5', pick)) {
    if (!isTextless(file)) batch.rows.push(withPond5Country(file, defaultCountry));
    else batch.skipped.push({ path: file.path, reason: 'no metadata to apply' });
  }
  return batch;
}
