import type { CsvFile } from '../csv-file';
import { buildCsvBody, MAX_KEYWORDS, yesOrNo } from '../csv-primitives';

export type DepositphotosCsvRow = Pick<CsvFile, 'filename' | 'description' | 'keywords' | 'editorial'>;

export interface DepositphotosCells {
  filename: string;
  description: string;
  keywords: string[];
  nudity: 'no';
  editorial: 'yes' | 'no';
}

const DEPOSITPHOTOS_HEADER = 'Filename,description,Keywords,Nudity,Editorial';
/** Their guidance says 250. */
const DEPOSITPHOTOS_MAX_DESCRIPTION = 240;

export function generateDepositphotosCsv(rows: readonly DepositphotosCsvRow[]): string {
  const lines = rows
    .map(depositphotosCells)
    .map((cells) => [
      cells.filename,
      cells.description,
      cells.keywords.join(','),
      cells.nudity,
      cells.editorial,
    ]);
  return buildCsvBody(DEPOSITPHOTOS_HEADER, lines);
}

/** The only definition of what is sent for a file; the run compares the portal's items with it. */
export function depositphotosCells(row: DepositphotosCsvRow): DepositphotosCells {
  return {
    // Not folded: it must match the uploaded file.
    filename: row.filename,
    // Folding can lengthen a text and empty a keyword, so both caps come after it.
    description: foldToAscii(row.description).slice(0, DEPOSITPHOTOS_MAX_DESCRIPTION).trimEnd(),
    keywords: row.keywords
      .map((keyword) => foldToAscii(String(keyword)))
      .filter((keyword) => keyword !== '')
      .slice(0, MAX_KEYWORDS),
    nudity: 'no',
    editorial: yesOrNo(row.editorial),
  };
}

/** Letters that stay whole when accents are taken off, each with what stands for it. */
const PLAIN_LETTERS = new Map(
  'øo łl đd ðd ħh ıi ßss æae œoe þth ØO ŁL ĐD ÐD ĦH ẞSS ÆAe ŒOe ÞTh'
    .split(' ')
    .map(([letter, ...plain]) => [letter, plain.join('')]),
);

/** Depositphotos deletes whatever is not ASCII, though its preview still shows it. This keeps what can be kept. */
export function foldToAscii(text: string): string {
  const folded = text
    .replace(/[\u2018\u2019]/g, "'")
    .replace(/[\u201C\u201D]/g, '"')
    .replace(/[\u2010-\u2015]/g, '-')
    .replace(/\u2026/g, '...')
    .replace(/\p{Zs}/gu, ' ')
    .normalize('NFD')
    .replace(/\P{ASCII}/gu, (letter) => PLAIN_LETTERS.get(letter) ?? '')
    .replace(/ {2,}/g, ' ')
    .trim();
  // Without its letters a text says nothing: of a description in Chinese only commas would be left.
  return /\p{L}/u.test(text) && !/[a-z]/i.test(folded) ? '' : folded;
}
