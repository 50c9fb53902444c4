import { resolve } from 'node:path';
import type { Database } from 'better-sqlite3';
import { isCsvFtpFormat } from '../../../common/agencies/content-type';
import { CSV_AGENCIES, type CsvSuffix } from '../../../common/agencies/csv-export';
import type { Holder } from '../../services/storage/moved-files';
import { buildAgencyCsvs } from './agency-csv-export';

export interface SingleAgencyCsvResult {
  files: { suffix: CsvSuffix; body: string }[];
  /** Sentences for the run's log. */
  warnings: string[];
}

/** One format for the named files of a folder, in memory. Unlike the export it gives no file without rows. */
export async function buildSingleAgencyCsv(
  db: Database,
  folder: string,
  names: readonly string[],
  format: string,
  holder: Holder,
): Promise<SingleAgencyCsvResult> {
  if (!CSV_AGENCIES.some((known) => known === format)) throw new Error(`Unknown CSV format: ${format}`);
  if (!isCsvFtpFormat(format)) return { files: [], warnings: [] };
  const paths = names.map((name) => resolve(folder, name));
  const options = { agencies: [format], holder, mayBeEmpty: false };
  const { bodies, warnings } = await buildAgencyCsvs(db, folder, paths, undefined, options);
  return { files: [...bodies].map(([suffix, body]) => ({ suffix, body })), warnings };
}
