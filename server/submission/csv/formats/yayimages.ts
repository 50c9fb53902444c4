import type { CsvFile } from '../csv-file';
import { buildCsvBody, keywordCell, stripLastExtension, yesOrNo } from '../csv-primitives';

const YAYIMAGES_HEADER =
  'original_filename,original_name,title,description,keywords,people,number_of_people,release_filenames,releases,editorial';

export function generateYayImagesCsv(rows: readonly CsvFile[]): string {
  return buildCsvBody(YAYIMAGES_HEADER, rows.map(cellsOf));
}

function cellsOf(row: CsvFile): string[] {
  return [
    row.filename,
    stripLastExtension(row.filename),
    row.title,
    row.description,
    keywordCell(row.keywords),
    '', // people: a row with "yes" and no release is dropped without a word
    '', // number_of_people
    '', // release_filenames: documents that are uploaded separately
    row.releaseName.trim(),
    yesOrNo(row.editorial),
  ];
}
