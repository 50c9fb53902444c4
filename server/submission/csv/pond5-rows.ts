import { parseKeywords } from '../../services/metadata/metadata-row';
import type { MetadataCsvRow } from './agency-csv-metadata';
import type { Pond5CsvRow } from './formats/pond5';

/** Pond5 sends a clip to review only with more keywords than this. */
const TOO_FEW_KEYWORDS = 20;

/**
 * The row of one file, for the run and the export alike. The default country fills only an empty one: a country
 * that Pond5 does not know becomes an empty cell, never another country.
 */
export function pond5RowFromMetadata(
  filename: string,
  meta: Partial<MetadataCsvRow> | null | undefined,
  defaultCountry: string,
): Pond5CsvRow {
  return {
    filename,
    title: meta?.title ?? '',
    description: meta?.description ?? '',
    keywords: parseKeywords(meta?.keywords ?? null),
    country: meta?.country?.trim() || defaultCountry.trim(),
    modelRelease: meta?.model_release === 1,
    releaseName: meta?.release_name ?? '',
    copyright: meta?.copyright ?? '',
    editorial: meta?.editorial === 1,
  };
}

export function isPond5ClipComplete(clip: {
  title: string;
  description: string;
  keywordCount: number;
}): boolean {
  return clip.title.trim() !== '' && clip.description.trim() !== '' && clip.keywordCount > TOO_FEW_KEYWORDS;
}
