/* How a file's metadata becomes its row. `metadata-row.ts` is the way back. */
import type { ImageMetadata } from '../../../common/library/records';
import { prepared } from '../storage/database';

/**
 * In place of the time of a picture that had no bytes when it was met, as a copy has at its beginning. Saves leave the
 * mark; only the import of what the file holds later takes it away.
 */
export const EMPTY_FILE_MTIME = -1;

/** `path` is in its stored form. */
export function upsertMetadataRow(path: string, mtime: number, metadata: ImageMetadata): void {
  const row: Record<(typeof RECORD_COLUMNS)[number] | 'file_path', string | number | null> = {
    file_path: path,
    file_mtime: mtime,
    title: metadata.title,
    description: metadata.description,
    keywords: JSON.stringify(metadata.keywords),
    width: metadata.width,
    height: metadata.height,
    date_created: metadata.dateCreated,
    copyright: metadata.copyright,
    creator: metadata.creator,
    category: metadata.category ?? '',
    category2: metadata.category2 ?? '',
    country: metadata.country ?? '',
    illustration: metadata.illustration ? 1 : 0,
    editorial: metadata.editorial ? 1 : 0,
    mature: metadata.mature ? 1 : 0,
    ai_generated: metadata.aiGenerated ? 1 : 0,
    render_3d: metadata.render3d ? 1 : 0,
    model_release: metadata.modelRelease ? 1 : 0,
    adobe_release_titles: JSON.stringify(metadata.adobeReleaseTitles ?? []),
    release_name: metadata.releaseName,
    shutter_releases: JSON.stringify(metadata.shutterReleases ?? []),
    getty_release_docs: JSON.stringify(metadata.gettyReleaseDocs ?? []),
  };
  prepared(UPSERT).run(row);
}

/** The assignment, in SQL, that leaves the mark of an empty file. */
export function setMtime(value: string): string {
  return `file_mtime = iif(file_mtime = ${EMPTY_FILE_MTIME}, file_mtime, ${value})`;
}

/** What a whole record consists of. */
export const RECORD_COLUMNS = [
  'file_mtime',
  'title',
  'description',
  'keywords',
  'width',
  'height',
  'date_created',
  'copyright',
  'creator',
  'category',
  'category2',
  'country',
  'illustration',
  'editorial',
  'mature',
  'ai_generated',
  'render_3d',
  'model_release',
  'adobe_release_titles',
  'release_name',
  'shutter_releases',
  'getty_release_docs',
] as const;

const takeOver = (column: string) =>
  column === 'file_mtime' ? setMtime('excluded.file_mtime') : `${column} = excluded.${column}`;

const UPSERT = `INSERT INTO image_metadata (file_path, ${RECORD_COLUMNS.join(', ')})
  VALUES (@file_path, ${RECORD_COLUMNS.map((column) => `@${column}`).join(', ')})
  ON CONFLICT (file_path) DO UPDATE SET ${RECORD_COLUMNS.map(takeOver).join(', ')},
    doubts_country = doubts_country AND country = excluded.country`;
