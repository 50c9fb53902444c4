import { getDb, prepared } from '../../storage/database';
import { repointAutoSubmitMarks } from './auto-submit-marks';
import { FOLDER_PATH_TABLES, type PathTable } from './path-tables';
import { repointJobs, repointQueue } from './rekey-jobs';
import { repointWatchMarks } from './watch-marks';

/**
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
export function countFolderPathRows(folderPath: string): FolderPathRowCounts {
  const { start, end } = rangeBelow(folderPath);
  const perTable: Record<string, number> = {};
  let total = 0;
  for (const { name, column, namesFolders } of FOLDER_PATH_TABLES) {
    const itself = namesFolders ? `${column} = @folderPath OR` : '';
    const row = prepared<{ count: number }>(
      `SELECT count(*) AS count FROM ${name} WHERE ${itself} (${column} > @start AND ${column} < @end)`,
    ).get({ start, end, ...(namesFolders && { folderPath }) });
    perTable[name] = row?.count ?? 0;
    total += perTable[name];
  }
  return { total, perTable };
}

/**
 * Gives every row of the folder its new path. The caller has made sure that nothing was at the destination, so
 * a row that is found there is a leftover and gives way. With `expect`, taken before the move, it fails and
 * changes nothing when fewer rows were found than counted then.
 */
export function updateFolderPathInDb(
  oldPath: string,
  newPath: string,
  options?: { expect?: FolderPathRowCounts },
): FolderPathRewriteCounts {
  const counts = updateFolderRows(oldPath, newPath, options);
  if (oldPath !== newPath) repointQueue(oldPath, newPath);
  return counts;
}

/** The part of it that a rollback takes back, for a caller's own transaction. Next comes `repointQueue`. */
export function updateFolderRows(
  oldPath: string,
  newPath: string,
  { expect }: { expect?: FolderPathRowCounts } = {},
): FolderPathRewriteCounts {
  const perTable: Record<string, RewriteCount> = Object.fromEntries(
    FOLDER_PATH_TABLES.map(({ name }) => [name, { repointed: 0, discarded: 0 }]),
  );
  if (oldPath !== newPath) {
    getDb().transaction(() => {
      for (const table of FOLDER_PATH_TABLES) perTable[table.name] = rewriteTable(table, oldPath, newPath);
      repointJobs(oldPath, newPath);
      repointWatchMarks(oldPath, newPath);
      repointAutoSubmitMarks(oldPath, newPath);
      if (expect) assertRepointedMeetsExpectation(perTable, expect);
    })();
  }
  const sum = (key: keyof RewriteCount) =>
    Object.values(perTable).reduce((total, count) => total + count[key], 0);
  return { repointedTotal: sum('repointed'), discardedTotal: sum('discarded'), perTable };
}

function rewriteTable(table: PathTable, oldPath: string, newPath: string): RewriteCount {
  const { name, column, perAgency, namesFolders, sharesPaths } = table;
  const separator = separatorOf(oldPath);
  const from = rangeBelow(oldPath, separator);
  const to = rangeBelow(newPath, separator);
  const count: RewriteCount = { repointed: 0, discarded: 0 };

  // `rowid` keeps a row from giving way to itself when only the letter case of the path changes.
  if (namesFolders) {
    if (!sharesPaths) {
      count.discarded += prepared(
        `DELETE FROM ${name} AS leftover WHERE ${column} = @newPath AND EXISTS (
           SELECT 1 FROM ${name} AS moving
           WHERE moving.${column} = @oldPath AND moving.rowid <> leftover.rowid
         )`,
      ).run({ oldPath, newPath }).changes;
    }
    count.repointed += prepared(`UPDATE ${name} SET ${column} = @newPath WHERE ${column} = @oldPath`).run({
      oldPath,
      newPath,
    }).changes;
  }
  if (!sharesPaths) {
    // Starts from the destination, which is normally empty; the other way round each row would cost a search.
    count.discarded += prepared(
      `DELETE FROM ${name} AS leftover WHERE ${column} > @to AND ${column} < @toEnd AND EXISTS (
         SELECT 1 FROM ${name} AS moving
         WHERE moving.${column} = @from || substr(leftover.${column}, length(@to) + 1)
           AND moving.rowid <> leftover.rowid ${perAgency ? 'AND moving.agency = leftover.agency' : ''}
       )`,
    ).run({ from: from.start, to: to.start, toEnd: to.end }).changes;
  }
  count.repointed += prepared(
    `UPDATE ${name} SET ${column} = @to || substr(${column}, length(@from) + 1)
     WHERE ${column} > @from AND ${column} < @fromEnd`,
  ).run({ from: from.start, fromEnd: from.end, to: to.start }).changes;
  return count;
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
