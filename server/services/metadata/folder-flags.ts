import { basename, dirname } from 'node:path';
import type {
  ContentFlags,
  ContentTypeGroup,
  FolderFlags,
  ForcedFlags,
} from '../../../common/library/records';
import { isKeyAtOrUnder } from '../../../common/paths';
import { tellOfFiles } from '../../lib/http/file-news';
import { debugLog, isDebugVerbose } from '../../lib/logger/debug-log';
import { pathKey } from '../../lib/path-key';
import { chunkedInQuery, getDb, prepared } from '../storage/database';
import {
  DIRECTLY_IN_FOLDER,
  folderBounds,
  storedForm,
  UNDER_FOLDER,
  underFolder,
} from '../storage/stored-paths';

/*
 * Content types. The user types whole folders; a folder without a type of its own takes that of its nearest
 * typed ancestor. Each file has marks of its own too; where the folder decides a mark, the folder wins.
 */

export type FolderFlagColumn = 'commercial' | 'editorial' | 'ai_generated' | 'illustration';
export type ImageFlagColumn = Exclude<FolderFlagColumn, 'commercial'>;
export type OwnFlags = Pick<ContentFlags, 'editorial' | 'aiGenerated' | 'illustration'>;

/**
 * The folder's own type, else the inherited one. An inherited type is written down as the folder's own, so
 * later changes of the ancestor reach the folder only when they are made on it as well.
 */
export function getFolderFlags(folderPath: string): FolderFlags {
  const own = readFlagsRow(folderPath);
  if (own) return toFolderFlags(own);

  let folder = folderPath;
  for (let parent = dirname(folder); parent !== folder; parent = dirname(folder)) {
    folder = parent;
    const row = readFlagsRow(folder);
    if (!row) continue;
    const flags = toFolderFlags(row);
    if (Object.values(flags).some(Boolean)) {
      prepared(
        `INSERT OR IGNORE INTO folder_flags (folder_path, commercial, editorial, ai_generated, illustration)
         VALUES (?, ?, ?, ?, ?)`,
      ).run(folderPath, row.commercial, row.editorial, row.ai_generated, row.illustration);
    }
    return flags;
  }
  return { commercial: false, editorial: false, aiGenerated: false, illustration: false };
}

/** Has an entry for every requested path, under its requested text. */
export function batchGetFolderFlags(folderPaths: readonly string[]): Map<string, FolderFlags> {
  const rows = chunkedInQuery(folderPaths, (slice) =>
    getDb()
      .prepare<string[], FlagsRow & { folder_path: string }>(
        `SELECT * FROM folder_flags WHERE folder_path IN (${slice.map(() => '?').join()})`,
      )
      .all(...slice),
  );
  const found = new Map(rows.map((row) => [row.folder_path, toFolderFlags(row)]));
  for (const path of folderPaths) {
    if (!found.has(path)) found.set(path, getFolderFlags(path));
  }
  return found;
}

/** Sets one type of the folder and leaves its others. */
export function setFolderFlag(folderPath: string, flag: FolderFlagColumn, value: boolean): void {
  const column = FOLDER_COLUMNS[flag];
  prepared(
    `INSERT INTO folder_flags (folder_path, ${column}) VALUES (?, ?)
     ON CONFLICT (folder_path) DO UPDATE SET ${column} = excluded.${column}`,
  ).run(folderPath, value ? 1 : 0);
  tellOfFiles('metadata:saved', [folderPath]);
  if (isDebugVerbose()) debugLog('db', `setFolderFlag: ${basename(folderPath)} ${column}=${value}`);
}

/** From now on the folder, and those in it, take the type of its ancestors again. */
export function forgetFolderFlags(folderPath: string): void {
  prepared(`DELETE FROM folder_flags WHERE folder_path = @folderPath OR ${underFolder('folder_path')}`).run({
    folderPath,
    ...folderBounds(folderPath),
  });
}

/** Marks every indexed file under the folder, at any depth; tells how many rows changed. */
export function batchSetFolderImageFlag(folderPath: string, flag: ImageFlagColumn, value: boolean): number {
  return updateFiles(folderPath, IMAGE_COLUMNS[flag], value ? 1 : 0, UNDER_FOLDER);
}

/** The same for the files that lie in the folder itself. */
export function batchSetFolderImageFlagDirectOnly(
  folderPath: string,
  flag: ImageFlagColumn,
  value: boolean,
): number {
  return updateFiles(folderPath, IMAGE_COLUMNS[flag], value ? 1 : 0, DIRECT_CHILDREN);
}

/**
 * Whether a new type takes marks from files, or types from subfolders, that neither the folder's present type gave them
 * nor the new one gives.
 */
export function wouldLoseMarks(folderPath: string, newType?: FolderFlagColumn): boolean {
  const present = getFolderFlags(folderPath);
  const isLost = '((@editorial AND editorial) OR (@aiGenerated AND ai_generated))';
  const found = prepared<{ lost: number }>(
    `SELECT EXISTS (
       SELECT 1 FROM folder_flags WHERE ${underFolder('folder_path')} AND ${isLost}
       UNION ALL
       SELECT 1 FROM image_metadata WHERE ${UNDER_FOLDER} AND ${isLost}
     ) AS lost`,
  ).get({
    ...folderBounds(folderPath),
    editorial: present.editorial || newType === 'editorial' ? 0 : 1,
    aiGenerated: present.aiGenerated || newType === 'ai_generated' ? 0 : 1,
  });
  return found?.lost === 1;
}

/** Editorial and AI-generated exclude each other: the column to clear when `flag` is switched on. */
export function clearConflictingFlag(flag: FolderFlagColumn, value: boolean): FolderFlagColumn | null {
  if (!value) return null;
  if (flag === 'editorial') return 'ai_generated';
  return flag === 'ai_generated' ? 'editorial' : null;
}

export function resolveContentTypeGroup(flags: FolderFlags | null | undefined): ContentTypeGroup {
  if (flags?.editorial) return 'editorial';
  if (flags?.aiGenerated) return 'ai';
  if (flags?.commercial) return 'commercial';
  return flags?.illustration ? 'illustration' : 'default';
}

/** Whether two folders are the same, or one lies in the other. */
export function pathsOverlap(a: string, b: string): boolean {
  const [keyA, keyB] = [pathKey(a), pathKey(b)];
  return isKeyAtOrUnder(keyA, keyB) || isKeyAtOrUnder(keyB, keyA);
}

/** A file's effective flags from its own marks and its folder's type. */
export function resolveImageFlagsFromData(
  dbFlags: OwnFlags | null | undefined,
  folderFlags: FolderFlags,
): ContentFlags {
  const { commercial, editorial, aiGenerated, illustration } = folderFlags;
  const forced: ForcedFlags = {
    ...((commercial || editorial || aiGenerated) && { editorial: true, aiGenerated: true }),
    ...(illustration && { illustration: true }),
  };
  return {
    // A folder typed as both, which the routes prevent, makes its files neither.
    editorial: !commercial && !aiGenerated && (editorial || dbFlags?.editorial === true),
    aiGenerated: !commercial && !editorial && (aiGenerated || dbFlags?.aiGenerated === true),
    illustration: illustration || dbFlags?.illustration === true,
    ...(Object.keys(forced).length > 0 && { folderForcedFlags: forced }),
  };
}

export function resolveImageFlags(filePath: string): ContentFlags {
  const path = storedForm(filePath);
  const row = prepared<Omit<FlagsRow, 'commercial'>>(
    'SELECT editorial, ai_generated, illustration FROM image_metadata WHERE file_path = ?',
  ).get(path);
  return resolveImageFlagsFromData(row && toOwnFlags(row), getFolderFlags(dirname(path)));
}

/** A row of `folder_flags`; files have the same marks but the first. */
export interface FlagsRow {
  commercial: number;
  editorial: number;
  ai_generated: number;
  illustration: number;
}

const DIRECT_CHILDREN = `${UNDER_FOLDER} AND ${DIRECTLY_IN_FOLDER}`;

// Column names become part of the SQL text, so a name from a request must pass through one of these.
const IMAGE_COLUMNS: Record<ImageFlagColumn, string> = {
  editorial: 'editorial',
  ai_generated: 'ai_generated',
  illustration: 'illustration',
};
const FOLDER_COLUMNS: Record<FolderFlagColumn, string> = { ...IMAGE_COLUMNS, commercial: 'commercial' };

function updateFiles(folderPath: string, column: string, value: number | string, which: string): number {
  const update = prepared(`UPDATE image_metadata SET ${column} = @value WHERE ${which}`);
  tellOfFiles('metadata:saved', [folderPath]);
  return update.run({ ...folderBounds(folderPath), value }).changes;
}

function readFlagsRow(folderPath: string): FlagsRow | undefined {
  return prepared<FlagsRow>(
    'SELECT commercial, editorial, ai_generated, illustration FROM folder_flags WHERE folder_path = ?',
  ).get(folderPath);
}

export function toFolderFlags(row: FlagsRow): FolderFlags {
  return { commercial: row.commercial !== 0, ...toOwnFlags(row) };
}

export function toOwnFlags(row: Omit<FlagsRow, 'commercial'>): OwnFlags {
  return {
    editorial: row.editorial !== 0,
    aiGenerated: row.ai_generated !== 0,
    illustration: row.illustration !== 0,
  };
}
