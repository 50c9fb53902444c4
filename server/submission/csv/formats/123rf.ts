import type { CsvFile } from '../csv-file';
import { buildCsvBody, keywordCell } from '../csv-primitives';
import { toIso2Country } from './country-codes';

const RF123_HEADER = 'oldfilename,123rf_filename,description,keywords,country';

export function generate123rfCsv(rows: readonly CsvFile[]): string {
  return buildCsvBody(RF123_HEADER, rows.map(cellsOf));
}

function cellsOf(row: CsvFile): string[] {
  return [
    row.filename,
    '', // 123rf_filename: given out after the upload
    row.description,
    keywordCell(row.keywords),
    toIso2Country(row.country),
  ];
}
