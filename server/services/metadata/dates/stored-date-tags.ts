import type { Stats } from 'node:fs';
import { parseList } from '../../../../common/json';
import { prepared, withoutWaitingForDisk } from '../../storage/database';
import { storedForm } from '../../storage/stored-paths';

/*
 * What files say of when they were taken, kept in the index: asking thousands of them again takes minutes. These are
 * the tags' own texts and no moments, since what a text means depends on the day and the time zone in which it is read.
 */

type FileState = Pick<Stats, 'size' | 'mtimeMs'>;

/** Nothing when the file has changed since, or was never read. */
export function storedDateTags(filePath: string, file: FileState): string[] | undefined {
  const row = prepared<{ date_tags: string; date_tags_of: string }>(
    'SELECT date_tags, date_tags_of FROM image_metadata WHERE file_path = ?',
  ).get(storedForm(filePath));
  return row?.date_tags_of === markOf(file) ? (parseList(row.date_tags) as string[] | undefined) : undefined;
}

/** For a file that the index knows. No tags are an answer too. */
export function storeDateTags(filePath: string, file: FileState, tags: readonly string[]): void {
  const sql = 'UPDATE image_metadata SET date_tags = ?, date_tags_of = ? WHERE file_path = ?';
  withoutWaitingForDisk(() => prepared(sql).run(JSON.stringify(tags), markOf(file), storedForm(filePath)));
}

const markOf = ({ size, mtimeMs }: FileState) => `${size} ${mtimeMs}`;
