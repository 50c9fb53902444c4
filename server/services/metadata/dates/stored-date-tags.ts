import { stat } from 'node:fs/promises';
import { sep } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { parseList } from '../../../../common/json';
import type { FileState } from '../../media/replace-original';
import { getDb, prepared, withoutWaitingForDisk } from '../../storage/database';
import { folderBounds, storedForm, UNDER_FOLDER } from '../../storage/stored-paths';

/*
 * What files say of when they were taken, kept in the index: asking thousands of them again takes minutes. These are
 * the tags' own texts and no moments, since what a text means depends on the day and the time zone in which it is read.
 */

/** Nothing when the file has changed since, or was never read. */
export function storedDateTags(filePath: string, file: FileState): string[] | undefined {
  const row = prepared<{ date_tags: string; date_tags_of: string }>(
    'SELECT date_tags, date_tags_of FROM image_metadata WHERE file_path = ?',
  ).get(storedForm(filePath));
  return row?.date_tags_of === markOf(file) ? (parseList(row.date_tags) as string[] | undefined) : undefined;
}

/**
 * For a file that the index knows. No tags are an answer too. A new state is noted only by who reads or writes the file's
 * texts: else nobody would read them any more, nor ask whether it is another photo.
 */
export function storeDateTags(filePath: string, file: FileState, tags: readonly string[]): void {
  const store = prepared(
    `UPDATE image_metadata SET date_tags = @tags, date_tags_of = @mark
     WHERE file_path = @path AND coalesce(date_tags_of, @mark) = @mark`,
  );
  const row = { path: storedForm(filePath), mark: markOf(file), tags: JSON.stringify(tags) };
  withoutWaitingForDisk(() => store.run(row));
}

/** For a file that was read, but not asked for its dates. Those of its earlier state count no more. */
export function noteFileState(filePath: string, file: FileState): void {
  if (readStateOf(filePath) === markOf(file)) return;
  const change = prepared('UPDATE image_metadata SET date_tags = NULL, date_tags_of = ? WHERE file_path = ?');
  withoutWaitingForDisk(() => change.run(markOf(file), storedForm(filePath)));
}

/** The state in which the index has read the file. */
export function readStateOf(filePath: string): string | undefined {
  const sql = 'SELECT date_tags_of AS state FROM image_metadata WHERE file_path = ?';
  return prepared<{ state: string | null }>(sql).get(storedForm(filePath))?.state ?? undefined;
}

/**
 * Earlier versions noted the state of few files, by which one is known again that another program has moved. Looks at
 * those below the folder that lack it, one after the other: there may be many, on a slow share.
 */
export async function noteMissingStates(folder: string, isCalledOff: () => boolean): Promise<void> {
  for await (const paths of filesWithout('date_tags_of', folder, isCalledOff)) {
    const found: StateRow[] = [];
    for (const path of paths) {
      const file = await stat(path).catch(() => undefined);
      if (file) found.push({ path, mark: markOf(file) });
    }
    if (found.length > 0 && !isCalledOff()) noteAll(found);
  }
}

/** Those below the folder for which the index has nothing in that column, some at a time. */
export async function* filesWithout(
  column: 'date_tags_of' | 'picture',
  folder: string,
  isCalledOff: () => boolean,
): AsyncGenerator<string[]> {
  const { slashForm, slashEnd, backslashForm, backslashEnd } = folderBounds(folder);
  let [last, end] = sep === '/' ? [slashForm, slashEnd] : [backslashForm, backslashEnd];
  const next = `SELECT file_path AS path, ${column} IS NULL AS isWithout FROM image_metadata
    WHERE file_path > ? AND file_path < ? ORDER BY file_path LIMIT 500`;
  while (!isCalledOff()) {
    const rows = prepared<{ path: string; isWithout: number }>(next).all(last, end);
    if (rows.length === 0) return;
    last = rows.at(-1)!.path;
    yield rows.flatMap(({ path, isWithout }) => (isWithout ? path : []));
    await nextTurn();
  }
}

interface StateRow {
  path: string;
  mark: string;
}

function noteAll(found: readonly StateRow[]): void {
  // Somebody may have read one of them meanwhile.
  const note = prepared(
    'UPDATE image_metadata SET date_tags_of = @mark WHERE file_path = @path AND date_tags_of IS NULL',
  );
  const noteEach = getDb().transaction(() => {
    for (const row of found) note.run(row);
  });
  withoutWaitingForDisk(noteEach);
}

/** A file as it was when the index last read it. */
export interface StoredFile extends FileState {
  path: string;
  number: number;
}

/** The file at the path, or all in that folder. */
export function storedFilesAt(path: string): StoredFile[] {
  const rows = prepared<{ path: string; number: number; mark: string }>(
    `SELECT file_path AS path, rowid AS number, date_tags_of AS mark FROM image_metadata
     WHERE (file_path = @path OR ${UNDER_FOLDER}) AND date_tags_of IS NOT NULL`,
  ).all({ path: storedForm(path), ...folderBounds(path) });
  return rows.map(({ mark, ...row }) => {
    const [size, mtimeMs] = mark.split(' ').map(Number);
    return { ...row, size: size!, mtimeMs: mtimeMs! };
  });
}

/** As `date_tags_of` holds a state. */
export const markOf = ({ size, mtimeMs }: FileState) => `${size} ${mtimeMs}`;
