import { extname } from 'node:path';
import { SUPPORTED_EXTENSIONS } from '../../../../common/agencies/still-extensions';
import type { CsvFile } from '../csv-file';
import { buildCsvBody, keywordCell, stripLastExtension } from '../csv-primitives';

const VECTEEZY_HEADER = 'Filename,Title,Description,Keywords,License';

export function generateVecteezyCsv(rows: readonly CsvFile[]): string {
  return buildCsvBody(VECTEEZY_HEADER, rows.map(cellsOf));
}

/** Vecteezy takes stills only. "No video" would let a .webm clip or a sidecar file through. */
export function isVecteezyEligibleFile(filename: string): boolean {
  return SUPPORTED_EXTENSIONS.has(extname(filename).toLowerCase());
}

function cellsOf(row: CsvFile): string[] {
  return [
    // The one form that both of its upload paths accept.
    stripLastExtension(row.filename),
    row.title,
    row.description,
    keywordCell(row.keywords),
    // "pro" or "free" is a question of price, and so the user's.
    row.editorial ? 'editorial' : '',
  ];
}
