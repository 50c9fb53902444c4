import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { withoutRefusedCharacters } from './model-release-paths';

export function buildReleaseFilename(
  modelName: string,
  purpose: string,
  shootDate: string,
  extension: string,
): string {
  const parts = [sanitiseFilenamePart(modelName), sanitiseFilenamePart(purpose), compactDate(shootDate)];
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
