/* How a file's metadata becomes its row. `metadata-row.ts` is the way back. */
import type { ImageMetadata } from '../../../common/library/records';
import { prepared } from '../storage/database';
import type { MetadataRow } from './metadata-row';

/**
 * In place of the time of a picture that had no bytes when it was met, as a copy has at its beginning. Only the import
 * of what the file holds later takes the mark away.
 */
export const EMPTY_FILE_MTIME = -1;

type Field = keyof ImageMetadata;
type Content = [column: keyof MetadataRow, toValue: (metadata: ImageMetadata) => string | number | null];

/** The column of each field, and what stands there. */
const CONTENTS: Record<Field, Content> = {
  title: ['title', ({ title }) => title],
  description: ['description', ({ description }) => description],
  keywords: ['keywords', ({ keywords }) => JSON.stringify(keywords)],
  width: ['width', ({ width }) => width],
  height: ['height', ({ height }) => height],
  dateCreated: ['date_created', ({ dateCreated }) => dateCreated],
  copyright: ['copyright', ({ copyright }) => copyright],
  creator: ['creator', ({ creator }) => creator],
  category: ['category', ({ category }) => category ?? ''],
  category2: ['category2', ({ category2 }) => category2 ?? ''],
  country: ['country', ({ country }) => country ?? ''],
  illustration: ['illustration', ({ illustration }) => (illustration ? 1 : 0)],
  editorial: ['editorial', ({ editorial }) => (editorial ? 1 : 0)],
  mature: ['mature', ({ mature }) => (mature ? 1 : 0)],
  aiGenerated: ['ai_generated', ({ aiGenerated }) => (aiGenerated ? 1 : 0)],
  render3d: ['render_3d', ({ render3d }) => (render3d ? 1 : 0)],
  modelRelease: ['model_release', ({ modelRelease }) => (modelRelease ? 1 : 0)],
  adobeReleaseTitles: [
    'adobe_release_titles',
    ({ adobeReleaseTitles }) => JSON.stringify(adobeReleaseTitles ?? []),
  ],
  releaseName: ['release_name', ({ releaseName }) => releaseName],
  shutterReleases: ['shutter_releases', ({ shutterReleases }) => JSON.stringify(shutterReleases ?? [])],
  gettyReleaseDocs: ['getty_release_docs', ({ gettyReleaseDocs }) => JSON.stringify(gettyReleaseDocs ?? [])],
};
const FIELDS = Object.entries(CONTENTS) as [Field, Content][];

const FIELD_COLUMNS = FIELDS.map(([, [column]]) => column);

/** What a whole record consists of. */
export const RECORD_COLUMNS = ['file_mtime', ...FIELD_COLUMNS] as const;

/**
 * The highest number (`rowid`) that a file had since the start. SQLite gives the newest row's again once that is gone,
 * and an edit or press that was meant for the deleted file would reach another one.
 */
let lastNumber = 0;

/** Each start goes on from its time. What is stored may be a backup, which knows nothing of the numbers given since. */
export function rememberLastNumber(): void {
  lastNumber = Math.max(takeNumber(), Date.now());
}

/** The number of the next new row. */
export function takeNumber(): number {
  lastNumber = prepared<{ next: number }>(`SELECT ${NEXT_NUMBER} AS next`).get({ lastNumber })!.next;
  return lastNumber;
}

/**
 * A photo that another program has moved may be met at its new place before its record has followed, and then has two
 * numbers. By the first one: the one that stays.
 */
const laterNumbers = new Map<number, number>();

export function noteLaterNumber(number: number, later: number): void {
  laterNumbers.set(number, later);
}

/** The number under which the index has the photo now. */
export function numberNow(number: number): number {
  const later = laterNumbers.get(number);
  return later === undefined ? number : numberNow(later);
}

/** `path` is in its stored form. */
export function upsertMetadataRow(path: string, mtime: number, metadata: ImageMetadata): number {
  const values = FIELDS.map(([, [column, toValue]]) => [column, toValue(metadata)]);
  const row = { lastNumber, file_path: path, file_mtime: mtime, ...Object.fromEntries(values) };
  const { rowid } = prepared<{ rowid: number }>(UPSERT).get(row)!;
  lastNumber = Math.max(lastNumber, rowid);
  return rowid;
}

/** Writes only what differs from the record that the row holds. For large edits, that takes an eighth of the time. */
export function updateMetadataRow(path: string, metadata: ImageMetadata, stored: ImageMetadata): void {
  const changed = FIELDS.filter(
    ([field]) =>
      metadata[field] !== stored[field] ||
      // Where the keywords of the row are damaged, the record has none.
      (field === 'keywords' && stored.keywords.length === 0) ||
      // Nor has it a second category that is the same as the first.
      (field === 'category2' && metadata.category !== stored.category),
  );
  const assignments = changed.map(([, [column]]) => `${column} = ?`);
  if (metadata.country !== stored.country) assignments.push('doubts_country = 0');
  if (assignments.length === 0) return;
  prepared(`UPDATE image_metadata SET ${assignments.join(', ')} WHERE file_path = ?`).run(
    ...changed.map(([, [, toValue]]) => toValue(metadata)),
    path,
  );
}

const NEXT_NUMBER = 'max(@lastNumber, (SELECT ifnull(max(rowid), 0) FROM image_metadata)) + 1';

const UPSERT = `INSERT INTO image_metadata (rowid, file_path, ${RECORD_COLUMNS.join(', ')})
  VALUES (${NEXT_NUMBER}, @file_path, ${RECORD_COLUMNS.map((column) => `@${column}`).join(', ')})
  ON CONFLICT (file_path) DO UPDATE SET ${FIELD_COLUMNS.map((column) => `${column} = excluded.${column}`).join(', ')},
    doubts_country = doubts_country AND country = excluded.country
  RETURNING rowid`;
