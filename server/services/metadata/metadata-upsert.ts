/* How a file's metadata becomes its row. `metadata-row.ts` is the way back. */
import type { ImageMetadata } from '../../../common/library/records';
import { prepared } from '../storage/database';

/**
 * In place of the time of a picture that had no bytes when it was met, as a copy has at its beginning. Saves leave the
 * mark; only the import of what the file holds later takes it away.
 */
export const EMPTY_FILE_MTIME = -1;

type Column = (typeof RECORD_COLUMNS)[number];
type Value = string | number | null;

/** What stands in each column, and the field that it comes from. */
const CONTENTS: Record<
  Exclude<Column, 'file_mtime'>,
  [keyof ImageMetadata, (metadata: ImageMetadata) => Value]
> = {
  title: ['title', ({ title }) => title],
  description: ['description', ({ description }) => description],
  keywords: ['keywords', ({ keywords }) => JSON.stringify(keywords)],
  width: ['width', ({ width }) => width],
  height: ['height', ({ height }) => height],
  date_created: ['dateCreated', ({ dateCreated }) => dateCreated],
  copyright: ['copyright', ({ copyright }) => copyright],
  creator: ['creator', ({ creator }) => creator],
  category: ['category', ({ category }) => category ?? ''],
  category2: ['category2', ({ category2 }) => category2 ?? ''],
  country: ['country', ({ country }) => country ?? ''],
  illustration: ['illustration', ({ illustration }) => (illustration ? 1 : 0)],
  editorial: ['editorial', ({ editorial }) => (editorial ? 1 : 0)],
  mature: ['mature', ({ mature }) => (mature ? 1 : 0)],
  ai_generated: ['aiGenerated', ({ aiGenerated }) => (aiGenerated ? 1 : 0)],
  render_3d: ['render3d', ({ render3d }) => (render3d ? 1 : 0)],
  model_release: ['modelRelease', ({ modelRelease }) => (modelRelease ? 1 : 0)],
  adobe_release_titles: [
    'adobeReleaseTitles',
    ({ adobeReleaseTitles }) => JSON.stringify(adobeReleaseTitles ?? []),
  ],
  release_name: ['releaseName', ({ releaseName }) => releaseName],
  shutter_releases: ['shutterReleases', ({ shutterReleases }) => JSON.stringify(shutterReleases ?? [])],
  getty_release_docs: ['gettyReleaseDocs', ({ gettyReleaseDocs }) => JSON.stringify(gettyReleaseDocs ?? [])],
};
const COLUMNS = Object.entries(CONTENTS);

/**
 * The highest number (`rowid`) that a file had since the start. SQLite gives the newest row's again once that is gone,
 * and a press that was meant for the deleted file would reach the next one of its name.
 */
let lastNumber = 0;

export function rememberLastNumber(): void {
  lastNumber = prepared<{ last: number }>(`SELECT ${LAST_NUMBER} AS last`).get()!.last;
}

/** `path` is in its stored form. */
export function upsertMetadataRow(path: string, mtime: number, metadata: ImageMetadata): void {
  const values = COLUMNS.map(([column, [, toValue]]) => [column, toValue(metadata)]);
  const row = { lastNumber, file_path: path, file_mtime: mtime, ...Object.fromEntries(values) };
  lastNumber = Math.max(lastNumber, prepared<{ rowid: number }>(UPSERT).get(row)!.rowid);
}

/** Writes only what differs from the record that the row holds. For large edits, that takes an eighth of the time. */
export function updateMetadataRow(
  path: string,
  mtime: number,
  metadata: ImageMetadata,
  stored: ImageMetadata,
): void {
  const changed = COLUMNS.filter(
    ([column, [field]]) =>
      metadata[field] !== stored[field] ||
      // Where the keywords of the row are damaged, the record has none.
      (column === 'keywords' && stored.keywords.length === 0),
  );
  const assignments = changed.map(([column]) => `${column} = ?`);
  if (metadata.country !== stored.country) assignments.push('doubts_country = 0');
  prepared(`UPDATE image_metadata SET ${[setMtime('?'), ...assignments].join(', ')} WHERE file_path = ?`).run(
    mtime,
    ...changed.map(([, [, toValue]]) => toValue(metadata)),
    path,
  );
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

const LAST_NUMBER = '(SELECT ifnull(max(rowid), 0) FROM image_metadata)';

const UPSERT = `INSERT INTO image_metadata (rowid, file_path, ${RECORD_COLUMNS.join(', ')})
  VALUES (max(@lastNumber, ${LAST_NUMBER}) + 1, @file_path, ${RECORD_COLUMNS.map((column) => `@${column}`).join(', ')})
  ON CONFLICT (file_path) DO UPDATE SET ${RECORD_COLUMNS.map(takeOver).join(', ')},
    doubts_country = doubts_country AND country = excluded.country
  RETURNING rowid`;
