import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { cutToBytes, withoutRefusedCharacters } from './model-release-paths';

/** For the names of model and shoot together. Date, page number and ending take 20 more. */
const NAMES_BYTES = 230;

export function buildReleaseFilename(
  modelName: string,
  purpose: string,
  shootDate: string,
  extension: string,
): string {
  const names = [modelName, purpose].map(sanitiseFilenamePart);
  const isTooLong = Buffer.byteLength(names.join('')) > NAMES_BYTES;
  const fitting = isTooLong ? names.map((name) => cutToBytes(name, NAMES_BYTES / 2)) : names;
  const parts = [...fitting, compactDate(shootDate)];
  return `${parts.filter((part) => part !== '').join('-')}.${extension}`;
}

/**
 * Asks the disk, since a document placed by hand holds its name without a row. A taken name is refused and never
 * numbered: "-02" means page two.
 */
export function releaseFilenameIsTaken(folder: string, fileName: string): boolean {
  return existsSync(join(folder, fileName));
}

function sanitiseFilenamePart(text: string): string {
  return withoutRefusedCharacters(text)
    .replace(/[\s-]+/g, '-')
    .replace(/^-|-$/g, '');
}

function compactDate(text: string): string {
  return text.replace(/\D/g, '').slice(0, 8);
}
