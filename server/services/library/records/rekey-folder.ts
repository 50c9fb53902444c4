import { repointFileUpdates } from '../../metadata/embedded/file-updates';
import { getDb, prepared } from '../../storage/database';
import { placeOfDeleted, rememberDeletion } from '../../storage/moved-files';
import { rowForm } from '../../storage/stored-paths';
import { repointAutoSubmitMarks } from './auto-submit-marks';
import type { CaseTwins } from './case-twins';
import { FOLDER_PATH_TABLES, type PathTable } from './path-tables';
import { rebaserOf } from './rebase';
import { deleteRecordsBelow } from './rekey-file';
import { repointJobs, repointQueue, repointTaskFiles } from './rekey-jobs';
import { repointWatchMarks } from './watch-marks';

/*
 * What the library knows of files and folders is stored under their paths. When a folder moves or gets a new
 * name, every row that names it or something in it follows, or none does.
 */

export interface FolderPathRowCounts {
  total: number;
  /** One entry for every table. */
  perTable: Record<string, number>;
}

interface RewriteCount {
  /** Rows that carry the new path now. */
  repointed: number;
  /** Leftovers at the destination that were deleted to make room for them. */
  discarded: number;
}

interface FolderPathRewriteCounts {
  repointedTotal: number;
  discardedTotal: number;
  perTable: Record<string, RewriteCount>;
}

/** How many rows name the folder or something in it. To be taken before the folder moves. */
export function countFolderPathRows(folderPath: string, hasCaseTwin = false): FolderPathRowCounts {
  const perTable: Record<string, number> = {};
  let total = 0;
  for (const table of FOLDER_PATH_TABLES) {
    const row = prepared<{ count: number }>(
      `SELECT count(*) AS count FROM ${table.name} WHERE ${rowsOfFolder(table, hasCaseTwin)}`,
    ).get(valuesOf(table, folderPath));
    perTable[table.name] = row?.count ?? 0;
    total += perTable[table.name]!;
  }
  return { total, perTable };
}

interface RewriteOptions {
  expect?: FolderPathRowCounts;
  caseTwins?: CaseTwins;
  /** From `findReplaced`. */
  replaced?: readonly string[];
}

/**
 * Gives every row of the folder its new path. The caller has made sure that nothing was at the destination, so
 * a row that is found there is a leftover and gives way. With `expect`, taken before the move, it fails and
 * changes nothing when fewer rows were found than counted then.
 */
export function updateFolderPathInDb(
  oldPath: string,
  newPath: string,
  options?: RewriteOptions,
): FolderPathRewriteCounts {
  const counts = updateFolderRows(oldPath, newPath, options);
  if (oldPath !== newPath) repointFolderQueue(oldPath, newPath, options?.caseTwins);
  return counts;
}

/** The part of it that a rollback takes back, for a caller's own transaction. Next comes `repointFolderQueue`. */
export function updateFolderRows(
  oldPath: string,
  newPath: string,
  { expect, caseTwins = {}, replaced = [] }: RewriteOptions = {},
): FolderPathRewriteCounts {
  const perTable: Record<string, RewriteCount> = Object.fromEntries(
    FOLDER_PATH_TABLES.map(({ name }) => [name, { repointed: 0, discarded: 0 }]),
  );
  if (oldPath !== newPath) {
    const rebase = rebaserOf(oldPath, newPath, caseTwins.atOld);
    getDb().transaction(() => {
      if (!caseTwins.atNew && rowForm(oldPath) !== rowForm(newPath)) {
        deleteRecordsBelow(newPath, replaced);
        // All of them first: what a table has of a file tells which leftovers in the others it replaces.
        for (const table of FOLDER_PATH_TABLES) {
          perTable[table.name]!.discarded = discardLeftovers(table, oldPath, newPath);
        }
        repointJobs(newPath, rebaserOf(newPath, placeOfDeleted(newPath)));
      }
      for (const table of FOLDER_PATH_TABLES) {
        perTable[table.name]!.repointed = repointRows(table, oldPath, newPath, caseTwins);
      }
      repointJobs(oldPath, rebase);
      repointWatchMarks(rebase);
      repointAutoSubmitMarks(rebase);
      repointFileUpdates(oldPath, newPath);
      if (expect) assertRepointedMeetsExpectation(perTable, expect);
    })();
  }
  const sum = (key: keyof RewriteCount) =>
    Object.values(perTable).reduce((total, count) => total + count[key], 0);
  return { repointedTotal: sum('repointed'), discardedTotal: sum('discarded'), perTable };
}

/** Lets the queue and the runs in memory follow a folder. */
export function repointFolderQueue(oldPath: string, newPath: string, { atOld, atNew }: CaseTwins = {}): void {
  if (!atNew && rowForm(oldPath) !== rowForm(newPath)) {
    rememberDeletion(newPath);
    repointTaskFiles(newPath, rebaserOf(newPath, placeOfDeleted(newPath)));
  }
  repointQueue(oldPath, newPath, rebaserOf(oldPath, newPath, atOld));
}

/** What is left of the files and folders that come now. Others that were there may lie on a drive that is away. */
function discardLeftovers(table: PathTable, oldPath: string, newPath: string): number {
  const { name, column, perAgency, namesFolders, sharesPaths } = table;
  if (sharesPaths) return 0;
  const separator = separatorOf(oldPath);
  const from = rangeBelow(oldPath, separator);
  const to = rangeBelow(newPath, separator);
  let discarded = 0;
  if (namesFolders) {
    discarded += prepared(
      `DELETE FROM ${name} WHERE ${column} = @newPath
       AND EXISTS (SELECT 1 FROM ${name} AS moving WHERE moving.${column} = @oldPath)`,
    ).run({ oldPath, newPath }).changes;
  }
  // Starts from the destination, which is normally empty; the other way round each row would cost a search.
  const below = `substr(leftover.${column}, length(@to) + 1)`;
  const file = name === 'thumbnails' ? fileOfThumbnail(below) : below;
  discarded += prepared(
    `DELETE FROM ${name} AS leftover WHERE ${column} > @to AND ${column} < @toEnd AND (
       EXISTS (
         SELECT 1 FROM ${name} AS moving WHERE moving.${column} = @from || ${below}
         ${perAgency ? 'AND moving.agency = leftover.agency' : ''}
       ) OR EXISTS (
         SELECT 1 FROM image_metadata WHERE file_path = @from || ${file}
       )
     )`,
  ).run({ from: from.start, to: to.start, toEnd: to.end }).changes;
  return discarded;
}

function repointRows(
  table: PathTable,
  oldPath: string,
  newPath: string,
  { atOld, atNew }: CaseTwins,
): number {
  const { name, column, namesFolders } = table;
  const separator = separatorOf(oldPath);
  const values = { ...valuesOf(table, oldPath), to: rangeBelow(newPath, separator).start };
  const moved = `@to || substr(${column}, length(@start) + 1)`;
  const isMoving = rowsOfFolder(table, atOld);
  const repointed = prepared(
    `UPDATE ${atNew ? 'OR IGNORE ' : ''}${name}
     SET ${column} = ${namesFolders ? `iif(${column} = @folderPath, @newPath, ${moved})` : moved}
     WHERE ${isMoving}`,
  ).run({ ...values, ...(namesFolders && { newPath }) }).changes;
  // A case twin at the new place keeps the rows that the two share from now on.
  const taken = atNew
    ? prepared(`DELETE FROM ${name} WHERE ${isMoving}`).run(valuesOf(table, oldPath)).changes
    : 0;
  return repointed + taken;
}

/**
 * The rows of a folder and of all below it. Where the disk tells "Trip" from "trip" and both are there, only those that
 * are spelled like the one that is meant.
 */
function rowsOfFolder({ column, namesFolders }: PathTable, hasCaseTwin = false): string {
  const spelledAlike = hasCaseTwin ? `AND substr(${column}, 1, length(@start)) = @start` : '';
  const below = `(${column} > @start AND ${column} < @end ${spelledAlike})`;
  if (!namesFolders) return below;
  return `((${column} = @folderPath ${hasCaseTwin ? `AND ${column} || '' = @folderPath` : ''}) OR ${below})`;
}

function valuesOf({ namesFolders }: PathTable, folderPath: string): Record<string, string> {
  return { ...rangeBelow(folderPath), ...(namesFolders && { folderPath }) };
}

/** Pictures of other sizes than the grid's have "::" and their size behind the path. */
function fileOfThumbnail(path: string): string {
  return `substr(${path}, 1, instr(${path} || '::', '::') - 1)`;
}

/** More rows than counted are fine: the folder watcher may have registered a file meanwhile. */
function assertRepointedMeetsExpectation(
  perTable: Record<string, RewriteCount>,
  expected: FolderPathRowCounts,
): void {
  for (const { name } of FOLDER_PATH_TABLES) {
    const want = expected.perTable[name] ?? 0;
    const got = perTable[name]?.repointed ?? 0;
    if (got < want) {
      throw new Error(
        `updateFolderPathInDb: ${name} repointed ${got} row(s) but ${want} were counted under the source ` +
          'prefix before the move — rolling back',
      );
    }
  }
}

/** Rows keep the separators they were written with, and those of the folder tell which these are. */
function separatorOf(folderPath: string): '/' | '\\' {
  return folderPath.includes('\\') && !folderPath.startsWith('/') ? '\\' : '/';
}

/**
 * The paths below a folder are those between its name with a separator and its name with the next character.
 * Such a range is served by the column's index, and follows its collation.
 */
function rangeBelow(folderPath: string, separator = separatorOf(folderPath)): { start: string; end: string } {
  // The root of a drive already ends with a separator.
  const folder = folderPath.replace(separator === '/' ? /\/+$/ : /[\\/]+$/, '');
  return { start: folder + separator, end: folder + (separator === '/' ? '0' : ']') };
}
