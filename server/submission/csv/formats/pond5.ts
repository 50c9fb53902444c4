import type { CsvFile } from '../csv-file';
import { buildCsvBody, capTitleAtWord, keywordCell, quoteCsvField } from '../csv-primitives';
import { normalizePond5Country } from './pond5-countries';

/** Pond5's template allows 80. */
const MAX_POND5_TITLE = 75;

const POND5_HEADER =
  'originalfilename,title,description,keywords,city,region,country,specifysource,modelreleased,propertyreleased,release,copyright,price,pricelarge,editorial';

/** Every data cell is quoted. The header is not: Pond5 finds its key column by it. */
export function generatePond5Csv(rows: readonly CsvFile[]): string {
  return buildCsvBody(POND5_HEADER, rows.map(cellsOf), (cells) => cells.map(quoteCsvField).join(','));
}

function cellsOf(row: CsvFile): string[] {
  return [
    row.filename,
    capTitleAtWord(row.title, MAX_POND5_TITLE),
    row.description,
    keywordCell(row.keywords, ', '),
    '', // city
    '', // region
    normalizePond5Country(row.country),
    '', // specifysource
    '', // modelreleased: any value, even 0, is refused below a higher account level
    '', // propertyreleased
    row.releaseName.trim(),
    row.copyright,
    '', // price: the contributor's default applies
    '', // pricelarge
    row.editorial ? '1' : '0',
  ];
}
