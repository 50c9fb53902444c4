import { basename, dirname } from 'node:path';
import { sanitizeFilename } from '../../../../common/library/file-names';
import type {
  OrphanGroup,
  OrphanPurgeResult,
  OrphanScanResult,
} from '../../../../common/library/operation-results';
import type { SourceCheck } from '../../../../common/library/records';
import { folderKey, isKeyAtOrUnder } from '../../../../common/paths';
import { markReportStale } from '../../reports/daily-report';
import { findAwayFolders } from '../../sources/absent-drives';
import { checkSourcesFor } from '../../sources/source-probe';
import { listSourceRoots, resolveSourceRoots } from '../../sources/workspaces';
import { keepSubmissionsOfDeleted } from '../../status-controller/copies';
import { getDb, prepared } from '../../storage/database';
import { folderBounds, UNDER_FOLDER } from '../../storage/stored-paths';
import { deleteFileRows, deleteFolderRows, type FileRows, orphanTables, readFileRows } from './orphan-rows';
import { QUEUE_TABLE } from './path-tables';
import { type ExistenceCache, lookAtFolders } from './seen-folders';

/*
 * Rows whose file is gone: deleted, moved or renamed while nobody watched. Those that a file left behind when it
 * got its agency-safe name are cleaned up at once; the user decides about the others.
 */

type RowsByFile = Map<string, FileRows>;

/** What lies on a drive that is away is neither listed nor deleted. */
export async function scanOrphansGuarded(): Promise<OrphanScanResult> {
  const roots = listSourceRoots();
  const skipped = await findUnavailable(new Map(roots.map((root) => [root, root])));
  const rows = leaveOut(readFileRows(), skipped);
  const folders = await lookAtFolders(new Set([...rows.keys()].map((path) => dirname(path))));
  const { orphans, renamed } = collectOrphans(await withoutAbsent(rows, folders), folders);

  // The scan took its time; what is about to be deleted must be gone for sure.
  const available = roots.filter((root) => !skipped.some((check) => check.root === root));
  const dropped = await findUnavailable(resolveSourceRoots([...renamed.keys()], available));
  return {
    renameVictimsCleaned: applyOrphanDeletes(leaveOut(renamed, dropped)),
    ...groupOrphans(leaveOut(orphans, dropped), folders),
    skippedRoots: [...skipped, ...dropped],
  };
}

/** Deletes the rows of everything at or below the folders, and those of the single files. */
export function purgeOrphanedRecords(
  folders: readonly string[],
  individualFiles: readonly string[] = [],
): OrphanPurgeResult {
  const deleted: Record<string, number> = {};
  getDb().transaction(() => {
    // Some have only moved while nobody watched, and would be sent again as new ones.
    for (const place of [...folders, ...individualFiles].filter(Boolean)) {
      const files = prepared<{ path: string; number: number }>(
        `SELECT file_path AS path, rowid AS number FROM image_metadata WHERE file_path = @place OR ${UNDER_FOLDER}`,
      ).all({ place, ...folderBounds(place) });
      for (const { path, number } of files) keepSubmissionsOfDeleted(path, number);
    }
    for (const table of orphanTables()) {
      let count = 0;
      for (const folder of folders) count += deleteFolderRows(table, folder);
      for (const file of individualFiles) count += deleteFileRows(table, file);
      if (count > 0 || folders.some((folder) => folder !== '')) deleted[table.name] = count;
    }
  })();
  const totalDeleted = Object.values(deleted).reduce((sum, count) => sum + count, 0);
  // Marks among them were counted.
  if (totalDeleted > 0) markReportStale();
  return { deleted, totalDeleted };
}

/** Tells the files that are gone from those that only got their agency-safe name. */
function collectOrphans(
  rows: RowsByFile,
  folders: ExistenceCache,
): { orphans: RowsByFile; renamed: RowsByFile } {
  const orphans: RowsByFile = new Map();
  const renamed: RowsByFile = new Map();
  for (const [path, fileRows] of rows) {
    if (folders.fileExists(path)) continue;
    if (isRenameVictim(path, folders)) renamed.set(path, fileRows);
    else orphans.set(path, fileRows);
  }

  // A file that got its agency-safe name and was deleted later has left rows under both; the last name tells all.
  for (const [path, fileRows] of orphans) {
    const folder = dirname(path);
    if (folders.folderExists(folder) && !folders.isListable(folder)) continue;
    if (!safePathsOf(path).some((safePath) => orphans.has(safePath))) continue;
    renamed.set(path, fileRows);
    orphans.delete(path);
  }
  return { orphans, renamed };
}

function isRenameVictim(missingPath: string, folders: ExistenceCache): boolean {
  return safePathsOf(missingPath).some(folders.fileExists);
}

/** The paths that a file may have got when its name was made safe for the agencies. */
function safePathsOf(path: string): string[] {
  const name = basename(path);
  // An earlier rule turned hyphens into underscores too.
  const safeNames = [sanitizeFilename(name), sanitizeFilename(name.replaceAll('-', '_'))];
  const prefix = path.slice(0, path.length - name.length);
  return safeNames.filter((safeName) => safeName !== name).map((safeName) => prefix + safeName);
}

/** All of them or none. Tells how many deletions that took: one for each table, but one for each queued row. */
function applyOrphanDeletes(files: RowsByFile): number {
  let deletions = 0;
  if (files.size === 0) return deletions;
  getDb().transaction(() => {
    for (const table of orphanTables()) {
      for (const [path, { [table.name]: count = 0 }] of files) {
        if (count === 0) continue;
        deleteFileRows(table, path);
        deletions += table.name === QUEUE_TABLE ? count : 1;
      }
    }
  })();
  return deletions;
}

/** Files whose folder is gone too are told by folder, the others one by one. */
function groupOrphans(
  orphans: RowsByFile,
  folders: ExistenceCache,
): Omit<OrphanScanResult, 'renameVictimsCleaned' | 'skippedRoots'> {
  const groups = new Map<string, OrphanGroup>();
  const individualFiles: string[] = [];
  const individualTables: FileRows = {};
  for (const [path, rows] of orphans) {
    const prefix = dirname(path);
    if (folders.folderExists(prefix)) {
      individualFiles.push(path);
      addCounts(individualTables, rows);
      continue;
    }
    const group = groups.get(prefix) ?? { prefix, count: 0, tables: {} };
    group.count++;
    addCounts(group.tables, rows);
    groups.set(prefix, group);
  }
  return {
    groups: [...groups.values()].sort((a, b) => a.prefix.localeCompare(b.prefix)),
    individualFiles,
    individualCount: individualFiles.length,
    individualTables,
  };
}

function addCounts(sums: FileRows, counts: FileRows): void {
  for (const [table, count] of Object.entries(counts)) sums[table] = (sums[table] ?? 0) + count;
}

/** Without what is missing together with a drive inside a workspace. */
async function withoutAbsent(files: RowsByFile, seen: ExistenceCache): Promise<RowsByFile> {
  const missing = [...files.keys()].filter((path) => !seen.fileExists(path));
  const away = await findAwayFolders(missing.map((path) => dirname(path)));
  return new Map([...files].filter(([path]) => !away.has(dirname(path))));
}

/** The workspaces among the values that cannot be reached now, each once. */
async function findUnavailable(rootOf: ReadonlyMap<string, string>): Promise<SourceCheck[]> {
  const checks = await checkSourcesFor(rootOf, { fresh: true, emptyIsAway: true });
  const byRoot = new Map([...checks.values()].map((check) => [check.root, check]));
  return [...byRoot.values()].filter(({ state }) => state !== 'ok');
}

function leaveOut(files: RowsByFile, away: readonly SourceCheck[]): RowsByFile {
  if (away.length === 0) return files;
  const rootKeys = away.map(({ root }) => folderKey(root));
  const isAway = (path: string) => rootKeys.some((rootKey) => isKeyAtOrUnder(folderKey(path), rootKey));
  return new Map([...files].filter(([path]) => !isAway(path)));
}
