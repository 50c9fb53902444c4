import { forgetFolderFlags } from '../../metadata/folder-flags';
import { invalidateSourceRoots, repointWorkspaces } from '../../sources/workspaces';
import { getDb } from '../../storage/database';
import type { CaseTwins } from '../records/case-twins';
import type { NewName } from '../records/listed-names';
import { repointFileQueue, updateFileRows } from '../records/rekey-file';
import { type FolderPathRowCounts, repointFolderQueue, updateFolderRows } from '../records/rekey-folder';
import { addRoot, removeRoot } from '../watch/folder-watcher';

export interface FolderPaths {
  from: string;
  to: string;
  /** What the disk calls otherwise than it was told, the folder itself included. */
  newNames: readonly NewName[];
  isTypeShared: boolean;
  caseTwins: CaseTwins;
  expect: FolderPathRowCounts;
  replaced: readonly string[];
}

/** Lets everything stored follow a folder that has moved, or nothing. Gives the path at which it is listed. */
export function rewritePaths(
  { from, to, newNames, isTypeShared, caseTwins, expect, replaced }: FolderPaths,
  note: () => void,
) {
  const path = newNames.find(({ given }) => given === to)?.listed ?? to;
  const steps = [{ given: from, listed: to }, ...newNames];
  const follow = getDb().transaction(() => {
    note();
    if (!isTypeShared) for (const place of new Set([to, path])) forgetFolderFlags(place);
    const counts = updateFolderRows(from, to, { expect, caseTwins, replaced });
    for (const { given, listed, isFolder } of newNames) {
      if (isFolder) updateFolderRows(given, listed);
      else updateFileRows(given, listed);
    }
    return { counts, workspaces: steps.flatMap(({ given, listed }) => repointWorkspaces(given, listed)) };
  });
  const { counts, workspaces } = follow.immediate();

  repointFolderQueue(from, to, caseTwins);
  for (const { given, listed, isFolder } of newNames) {
    if (isFolder) repointFolderQueue(given, listed);
    else repointFileQueue(given, listed);
  }
  if (workspaces.length > 0) invalidateSourceRoots();
  for (const { oldPath, newPath } of workspaces) {
    void removeRoot(oldPath);
    addRoot(newPath);
  }
  return { path, counts };
}
