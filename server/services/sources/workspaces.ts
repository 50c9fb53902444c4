import { basename, resolve, sep } from 'node:path';
import type { Workspace } from '../../../common/library/records';
import { rootFinder } from '../../../common/paths';
import { isAtOrBelow } from '../../lib/path-key';
import { getDb, prepared } from '../storage/database';
import { invalidateDriveKinds } from './drive-kinds';
import { isUserPath } from './scanner';

/** Every path looks for its workspace, so the list is read from the table at most this often. */
const ROOTS_TTL_MS = 2000;

/** In the user's order. */
export function listWorkspaces(): Workspace[] {
  return prepared<Workspace>(
    'SELECT id, path, name, added_at, sort_order FROM workspaces ORDER BY sort_order, id',
  ).all();
}

/** Nothing when the folder is a workspace already. */
export function addWorkspace(folderPath: string): Workspace | undefined {
  const path = resolve(folderPath);
  const name = folderPath.split(/[\\/]/).findLast((segment) => segment !== '') ?? folderPath;
  const { changes, lastInsertRowid } = prepared(
    'INSERT INTO workspaces (path, name) VALUES (?, ?) ON CONFLICT (path) DO NOTHING',
  ).run(path, name);
  if (changes === 0) return undefined;
  return { id: Number(lastInsertRowid), path, name, added_at: new Date().toISOString(), sort_order: 0 };
}

/**
 * True when there was such a workspace. Its content types go with it, so a folder that is added again later
 * starts without them. Folders that another workspace still shows keep theirs.
 */
export function removeWorkspace(folderPath: string): boolean {
  const path = resolve(folderPath);
  return getDb().transaction(() => {
    if (prepared('DELETE FROM workspaces WHERE path = ?').run(path).changes === 0) return false;
    const flagged = listFlaggedFolders(path);
    const stillShown = resolveSourceRoots(
      flagged,
      listWorkspaces().map((workspace) => workspace.path),
    );
    for (const folder of flagged) {
      if (!stillShown.has(folder)) prepared('DELETE FROM folder_flags WHERE folder_path = ?').run(folder);
    }
    return true;
  })();
}

interface MovedWorkspace {
  oldPath: string;
  newPath: string;
}

/** Lets the workspaces follow that are the folder or lie in it. */
export function repointWorkspaces(oldFolder: string, newFolder: string): MovedWorkspace[] {
  // A row that is at the new path already is a leftover: nothing was there on disk.
  const repoint = prepared('UPDATE OR REPLACE workspaces SET path = ?, name = ? WHERE id = ?');
  return listWorkspaces()
    .filter(({ path }) => isAtOrBelow(path, oldFolder))
    .map(({ id, path }) => {
      const newPath = newFolder + path.slice(oldFolder.length);
      repoint.run(newPath, basename(newPath), id);
      return { oldPath: path, newPath };
    });
}

/** Puts the workspaces with these ids in this order; the others keep their number. */
export function reorderWorkspaces(orderedIds: readonly number[]): void {
  getDb().transaction(() => {
    const place = prepared('UPDATE workspaces SET sort_order = ? WHERE id = ?');
    orderedIds.forEach((id, position) => {
      place.run(position, id);
    });
  })();
}

/** The paths of all workspaces; none while the database cannot be read. */
export function listSourceRoots(): string[] {
  return currentRoots().paths;
}

/** The most specific workspace that holds the path, as it is stored. */
export function findSourceRoot(path: string, roots?: readonly string[]): string | undefined {
  return (roots ? rootFinder(roots) : currentRoots().find)(path);
}

/** Whether a workspace shows what is stored under the path. It may itself lie in a folder that others pass over. */
export function isShown(path: string): boolean {
  return isUserPath(path) || isUserPath(path.slice(findSourceRoot(path)?.length ?? 0));
}

/** The workspace of each path; paths outside every workspace are left out. */
export function resolveSourceRoots(paths: readonly string[], roots?: readonly string[]): Map<string, string> {
  const find = roots ? rootFinder(roots) : currentRoots().find;
  const rootOf = new Map<string, string>();
  for (const path of paths) {
    const root = find(path);
    if (root !== undefined) rootOf.set(path, root);
  }
  return rootOf;
}

/** To be called whenever a workspace was added or removed. */
export function invalidateSourceRoots(): void {
  resetSourceRootsMemo();
  invalidateDriveKinds();
}

export function resetSourceRootsMemo(): void {
  memo = undefined;
}

type RootFinder = (path: string) => string | undefined;

interface Roots {
  paths: string[];
  find: RootFinder;
  readAt: number;
}

let memo: Roots | undefined;

function currentRoots(): Roots {
  const now = Date.now();
  if (memo && now - memo.readAt < ROOTS_TTL_MS) return memo;
  try {
    const paths = listWorkspaces().map((workspace) => workspace.path);
    memo = { paths, find: rootFinder(paths), readAt: now };
    return memo;
  } catch {
    memo = undefined;
    return { paths: [], find: () => undefined, readAt: now };
  }
}

/** The folder itself and those below it. Compares a plain prefix: in LIKE, "_" and "%" of a name are wildcards. */
function listFlaggedFolders(folder: string): string[] {
  const prefix = folder.endsWith(sep) ? folder : folder + sep;
  return prepared<{ folder_path: string }>(
    `SELECT folder_path FROM folder_flags
     WHERE folder_path = ? OR substr(folder_path, 1, length(?)) = ? COLLATE NOCASE`,
  )
    .all(folder, prefix, prefix)
    .map((row) => row.folder_path);
}
