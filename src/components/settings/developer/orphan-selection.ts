import type { OrphanGroup, OrphanScanResult } from '../../../../common/library/operation-results';
import { isPathWithin } from '../../../lib/files/paths';

/** The folders that are chosen, by path, and whether the single files are. */
export interface OrphanSelection {
  folders: ReadonlySet<string>;
  files: boolean;
}

export const NOTHING_SELECTED: OrphanSelection = { folders: new Set(), files: false };

export function selectAllOrphans({ groups, individualCount }: OrphanScanResult): OrphanSelection {
  return { folders: new Set(groups.map(({ prefix }) => prefix)), files: individualCount > 0 };
}

/** A folder is cleaned up with everything in it, so what lies in a chosen one is always chosen, too. */
export function toggleFolder(
  selected: ReadonlySet<string>,
  folder: string,
  groups: readonly OrphanGroup[],
): ReadonlySet<string> {
  const within = groups.map(({ prefix }) => prefix).filter((prefix) => isPathWithin(prefix, folder));
  if (!selected.has(folder)) return new Set([...selected, ...within]);
  return new Set([...selected].filter((other) => !within.includes(other) && !isPathWithin(folder, other)));
}

export function countSelected(scan: OrphanScanResult, { folders, files }: OrphanSelection): number {
  const inFolders = scan.groups.filter(({ prefix }) => folders.has(prefix)).map(({ count }) => count);
  return inFolders.reduce((sum, count) => sum + count, files ? scan.individualCount : 0);
}

/** What the scan would say after the chosen records are gone. */
export function withoutSelected(
  scan: OrphanScanResult,
  { folders, files }: OrphanSelection,
): OrphanScanResult {
  return {
    ...scan,
    groups: scan.groups.filter(({ prefix }) => !folders.has(prefix)),
    ...(files && { individualFiles: [], individualCount: 0, individualTables: {} }),
  };
}
