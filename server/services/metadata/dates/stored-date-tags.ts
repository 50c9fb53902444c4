import type { Stats } from 'node:fs';
import { parseList } from '../../../../common/json';
import { prepared, withoutWaitingForDisk } from '../../storage/database';
import { folderBounds, storedForm, UNDER_FOLDER } from '../../storage/stored-paths';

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

/** For a file that was read, but not asked for its dates. Those of its earlier state count no more. */
export function noteFileState(filePath: string, file: FileState): void {
  const sql = `UPDATE image_metadata SET date_tags = iif(date_tags_of = @mark, date_tags, NULL), date_tags_of = @mark
    WHERE file_path = @path`;
  prepared(sql).run({ mark: markOf(file), path: storedForm(filePath) });
}

/** A file as it was when the index last read it. */
export interface StoredFile extends FileState {
  path: string;
}

/** The file at the path, or all in that folder. */
export function storedFilesAt(path: string): StoredFile[] {
  const rows = prepared<{ path: string; mark: string }>(
    `SELECT file_path AS path, date_tags_of AS mark FROM image_metadata
     WHERE (file_path = @path OR ${UNDER_FOLDER}) AND date_tags_of IS NOT NULL`,
  ).all({ path: storedForm(path), ...folderBounds(path) });
  return rows.map(({ path, mark }) => {
    const [size, mtimeMs] = mark.split(' ').map(Number);
    return { path, size: size!, mtimeMs: mtimeMs! };
  });
}

const markOf = ({ size, mtimeMs }: FileState) => `${size} ${mtimeMs}`;
