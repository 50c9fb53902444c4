import { buildCsvBody, keywordCell } from '../csv-primitives';
import { toIso2Country } from './country-codes';

export interface Rf123CsvRow {
  filename: string;
  description: string;
  keywords: readonly string[];
  /** A name or a code. */
  country: string;
}

const RF123_HEADER = 'oldfilename,123rf_filename,description,keywords,country';

export function generate123rfCsv(rows: readonly Rf123CsvRow[]): string {
  return buildCsvBody(RF123_HEADER, rows.map(cellsOf));
}

function cellsOf(row: Rf123CsvRow): string[] {
  return [
    row.filename,
    '', // 123rf_filename: given out after the upload
    row.description,
    keywordCell(row.keywords),
    toIso2Country(row.country),
  ];
}
