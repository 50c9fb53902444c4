import { basename, dirname } from 'node:path';
import type { Database } from 'better-sqlite3';
import type { OrphanGroup, OrphanPurgeResult, OrphanScanResult, SourceCheck } from '../../../common/library';
import { getDb } from '../storage/database';
import { createExistenceCache, type ExistenceCache, isRenameVictim, safeNamesOf } from './missing-files';
import {
  deleteFileRows,
  existingTables,
  FILE_PATH_TABLES,
  type FileRows,
  QUEUE_TABLE,
  readFileRows,
} from './orphan-rows';
import { checkSourcesFor } from './source-probe';
import { isUnderSourceKey, listSourceRoots, resolveSourceRoots, sourceKey } from './workspaces';

/**
 * Rows whose file is gone: deleted, moved or renamed while nobody watched. Those that a file left behind when it
 * got its agency-safe name are cleaned up at once; the user decides about the others.
 */

/** The scan for a library whose drives may be away: what lies on those is neither listed nor deleted. */
export async function scanOrphansGuarded(db: Database = getDb()): Promise<OrphanScanResult> {
  const roots = listSourceRoots();
  const skipped = await findUnavailable(new Map(roots.map((root) => [root, root])));
  const { orphans, deletes, cache } = collectOrphans(db, isUnderAny(skipped));

  // The scan took its time; what is about to be deleted must be gone for sure.
  const available = roots.filter((root) => !skipped.some((check) => check.root === root));
  const dropped = await findUnavailable(
    resolveSourceRoots(
      deletes.map(({ fp }) => fp),
      available,
    ),
  );
  const isDropped = isUnderAny(dropped);
  for (const path of [...orphans.keys()]) if (isDropped(path)) orphans.delete(path);
  const renameVictimsCleaned = applyOrphanDeletes(
    db,
    deletes.filter(({ fp }) => !isDropped(fp)),
  );
  return { renameVictimsCleaned, ...groupOrphans(orphans, cache), skippedRoots: [...skipped, ...dropped] };
}

/** The same without asking whether the drives are there. */
export function scanOrphanedRecords(db: Database = getDb()): OrphanScanResult {
  const { orphans, deletes, cache } = collectOrphans(db);
  const renameVictimsCleaned = applyOrphanDeletes(db, deletes);
  return { renameVictimsCleaned, ...groupOrphans(orphans, cache), skippedRoots: [] };
}

/** Deletes the rows of everything at or below the folders, and those of the single files. */
export function purgeOrphanedRecords(
  prefixes: readonly string[],
  individualFiles: readonly string[] = [],
  db: Database = getDb(),
): OrphanPurgeResult {
  const tables = existingTables(db);
  const targets = [...FILE_PATH_TABLES, [QUEUE_TABLE, 'folder'] as const].filter(([table]) =>
    tables.has(table),
  );
  const deleted: Record<string, number> = {};
  const count = (table: string, changes: number) => {
    deleted[table] = (deleted[table] ?? 0) + changes;
  };

  db.transaction(() => {
    for (const patterns of prefixes.map(purgeLikePatterns)) {
      if (patterns.length === 0) continue;
      for (const [table, column] of targets) {
        const isBelow = likeAnyClause(column, patterns.length);
        count(table, db.prepare(`DELETE FROM ${table} WHERE ${isBelow}`).run(...patterns).changes);
      }
    }
    for (const file of individualFiles) {
      for (const [table] of targets) {
        const changes = deleteFileRows(db, table, file);
        if (changes > 0) count(table, changes);
      }
    }
  })();
  return { deleted, totalDeleted: Object.values(deleted).reduce((sum, changes) => sum + changes, 0) };
}

/** One automatic deletion: a table's rows of the file `fp`, or the one row with this id. */
export interface OrphanDelete {
  table: string;
  fp: string;
  id?: number;
}

export interface CollectedOrphans {
  orphans: Map<string, FileRows>;
  deletes: OrphanDelete[];
  cache: ExistenceCache;
}

/** Finds the rows whose file is gone, and deletes nothing. Paths for which `skip` holds are not looked at. */
export function collectOrphans(
  db: Database,
  skip: (path: string) => boolean = () => false,
): CollectedOrphans {
  const cache = createExistenceCache();
  const orphans = new Map<string, FileRows>();
  const deletes: OrphanDelete[] = [];
  for (const [path, rows] of readFileRows(db)) {
    if (skip(path)) continue;
    if (!cache.folderExists(dirname(path))) orphans.set(path, rows);
    else if (cache.fileExists(path)) continue;
    else if (isRenameVictim(path, cache)) deletes.push(...deletesOf(path, rows));
    else orphans.set(path, rows);
  }

  // A file that got its agency-safe name and was deleted later has left rows under both; the last name tells all.
  for (const [path, rows] of orphans) {
    const folder = dirname(path);
    if (cache.folderExists(folder) && !cache.isListable(folder)) continue;
    const name = basename(path);
    const prefix = path.slice(0, path.length - name.length);
    if (!safeNamesOf(name).some((safeName) => orphans.has(prefix + safeName))) continue;
    deletes.push(...deletesOf(path, rows));
    orphans.delete(path);
  }
  return { orphans, deletes, cache };
}

/** Runs all of them or none; tells how many there were. */
export function applyOrphanDeletes(db: Database, deletes: readonly OrphanDelete[]): number {
  if (deletes.length === 0) return 0;
  db.transaction(() => {
    for (const { table, fp, id } of deletes) {
      if (id === undefined) deleteFileRows(db, table, fp);
      else db.prepare(`DELETE FROM ${table} WHERE id = ?`).run(id);
    }
  })();
  return deletes.length;
}

/** Files whose folder is gone too are told by folder, the others one by one. */
export function groupOrphans(
  orphans: ReadonlyMap<string, FileRows>,
  cache: ExistenceCache,
): Omit<OrphanScanResult, 'renameVictimsCleaned' | 'skippedRoots'> {
  const groups = new Map<string, OrphanGroup>();
  const individualFiles: string[] = [];
  const individualTables: Record<string, number> = {};
  for (const [path, { tables }] of orphans) {
    const prefix = dirname(path);
    if (cache.folderExists(prefix)) {
      individualFiles.push(path);
      addCounts(individualTables, tables);
      continue;
    }
    const group = groups.get(prefix) ?? { prefix, count: 0, tables: {} };
    group.count++;
    addCounts(group.tables, tables);
    groups.set(prefix, group);
  }
  return {
    groups: [...groups.values()].sort((a, b) => a.prefix.localeCompare(b.prefix)),
    individualFiles,
    individualCount: individualFiles.length,
    individualTables,
  };
}

/** The folder without trailing separators, of which only a filesystem root keeps one. */
export function purgeBase(prefix: string): string {
  const base = prefix.replace(/[\\/]+$/, '');
  const isRoot = base === '' || /^[a-z]:$/i.test(base);
  return isRoot ? prefix.slice(0, base.length + 1) : base;
}

export function escapeLike(text: string): string {
  return text.replace(/[\\%_]/g, '\\$&');
}

/** What the paths at or below a folder look like to LIKE. An empty text names no folder, so nothing does. */
export function purgeLikePatterns(prefix: string): string[] {
  const base = purgeBase(prefix);
  if (base === '') return [];
  const literal = escapeLike(base);
  return /[\\/]$/.test(base) ? [`${literal}%`] : [literal, `${literal}\\\\%`, `${literal}/%`];
}

export function likeAnyClause(column: string, count: number): string {
  return `(${Array.from({ length: count }, () => `${column} LIKE ? ESCAPE '\\'`).join(' OR ')})`;
}

/** The workspaces among the values that cannot be reached now, each once. */
async function findUnavailable(rootOf: ReadonlyMap<string, string>): Promise<SourceCheck[]> {
  const checks = await checkSourcesFor(rootOf, { fresh: true });
  const byRoot = new Map([...checks.values()].map((check) => [check.root, check]));
  return [...byRoot.values()].filter(({ state }) => state !== 'ok');
}

function isUnderAny(checks: readonly SourceCheck[]): (path: string) => boolean {
  const rootKeys = checks.map(({ root }) => sourceKey(root));
  if (rootKeys.length === 0) return () => false;
  return (path) => {
    const key = sourceKey(path);
    return rootKeys.some((rootKey) => isUnderSourceKey(key, rootKey));
  };
}

function deletesOf(fp: string, { tables, queueIds }: FileRows): OrphanDelete[] {
  const ofTables = Object.keys(tables).filter((table) => table !== QUEUE_TABLE);
  return [
    ...ofTables.map((table) => ({ table, fp })),
    ...queueIds.map((id) => ({ table: QUEUE_TABLE, fp, id })),
  ];
}

function addCounts(sums: Record<string, number>, counts: Readonly<Record<string, number>>): void {
  for (const [table, count] of Object.entries(counts)) sums[table] = (sums[table] ?? 0) + count;
}
