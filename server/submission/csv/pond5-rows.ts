import type { CsvFile } from './csv-file';

/** Pond5 sends a clip to review only with more keywords than this. */
const TOO_FEW_KEYWORDS = 20;

/** The default fills only an empty one: a country that Pond5 does not know becomes an empty cell, never another. */
export function withPond5Country(file: CsvFile, defaultCountry: string): CsvFile {
  return { ...file, country: file.country.trim() || defaultCountry.trim() };
}

export function isPond5ClipComplete(clip: {
  title: string;
  description: string;
  keywordCount: number;
}): boolean {
  return clip.title.trim() !== '' && clip.description.trim() !== '' && clip.keywordCount > TOO_FEW_KEYWORDS;
}
