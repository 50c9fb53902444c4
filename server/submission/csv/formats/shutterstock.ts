import { buildCsvBody, keywordCell, yesOrNo } from '../csv-primitives';

export interface ShutterstockCsvRow {
  filename: string;
  description: string;
  keywords: readonly string[];
  categories: readonly string[];
  editorial: boolean;
  mature: boolean;
  illustration: boolean;
}

const SHUTTERSTOCK_HEADER = 'Filename,Description,Keywords,Categories,Editorial,Mature content,illustration';

/** The importer applies categories and flags only when they are written in lower case. */
export function generateShutterstockCsv(rows: readonly ShutterstockCsvRow[]): string {
  return buildCsvBody(SHUTTERSTOCK_HEADER, rows.map(cellsOf));
}

/** The portal refuses "&" and "/", with every photo that is submitted beside. A code such as "&#39;" is no "&". */
export function shutterstockDescription(text: string): string {
  return text.replace(/ ?&(?!#?\w+;) ?/g, ' and ').replaceAll('/', '-');
}

function cellsOf(row: ShutterstockCsvRow): string[] {
  return [
    row.filename,
    shutterstockDescription(row.description),
    keywordCell(row.keywords),
    row.categories.join(',').toLowerCase(),
    yesOrNo(row.editorial),
    yesOrNo(row.mature),
    yesOrNo(row.illustration),
  ];
}
