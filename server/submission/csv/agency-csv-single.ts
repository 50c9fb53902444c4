import { resolve } from 'node:path';
import type { Database } from 'better-sqlite3';
import {
  AGENCY_SUFFIXES,
  CSV_AGENCIES,
  type CsvAgency,
  type CsvSuffix,
} from '../../../common/agencies/csv-export';
import type { Holder } from '../../services/storage/moved-files';
import { readCsvMetadata } from './agency-csv-metadata';
import {
  type AgencyRowSets,
  collectAgencyRows,
  depositphotosWarnings,
  dreamstimeWarnings,
  renderAgencyBodies,
} from './agency-csv-rows';

export interface SingleAgencyCsvResult {
  files: { suffix: CsvSuffix; body: string }[];
  /** Sentences for the run's log. */
  warnings: string[];
}

/** The files that a destination can send, none of which has a byte-order mark, and the rows of each. */
const ROWS_OF: Partial<Record<CsvSuffix, keyof AgencyRowSets>> = {
  yayimages: 'yayimages',
  vecteezy: 'vecteezy',
  dreamstime_video: 'dreamstimeVideo',
  dreamstime_image: 'dreamstimeImage',
  deposit: 'deposit',
  '123rf': 'rf123',
  storyblocks: 'storyblocks',
};

/** One format for the named files of a folder, in memory. Unlike the export it gives no file without rows. */
export async function buildSingleAgencyCsv(
  db: Database,
  folder: string,
  names: readonly string[],
  format: string,
  holder: Holder,
): Promise<SingleAgencyCsvResult> {
  const agency = CSV_AGENCIES.find((known) => known === format);
  if (!agency) throw new Error(`Unknown CSV format: ${format}`);
  const paths = names.map((name) => resolve(folder, name));
  const sets = collectAgencyRows(paths, readCsvMetadata(db, paths, holder), '');
  const bodies = renderAgencyBodies(sets);
  const files = AGENCY_SUFFIXES[agency].flatMap((suffix) => {
    const [body, rows] = [bodies.get(suffix), ROWS_OF[suffix]];
    return body && rows && sets[rows].length > 0 ? [{ suffix, body }] : [];
  });
  return { files, warnings: warningsFor(agency, sets) };
}

function warningsFor(agency: CsvAgency, sets: AgencyRowSets): string[] {
  if (agency === 'dreamstime') return dreamstimeWarnings(sets);
  return agency === 'deposit' ? depositphotosWarnings(sets) : [];
}
