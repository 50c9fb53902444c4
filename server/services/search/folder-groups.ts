import { dirname } from 'node:path';
import type { ContentTypeGroup } from '../../../common/library/records';
import type { FolderGroup } from '../../../common/library/search';
import { isKeyAtOrUnder, normalizePath } from '../../../common/paths';
import { type FlagsRow, resolveContentTypeGroup, toFolderFlags } from '../metadata/folder-flags';
import { listWorkspaces } from '../sources/workspaces';
import { prepared } from '../storage/database';

const GROUP_ORDER: Record<ContentTypeGroup, number> = {
  default: 0,
  commercial: 1,
  editorial: 2,
  ai: 3,
  illustration: 4,
};

/** The folders of the files found, by content type and then by how many files each holds. */
export function buildFolderGroups(paths: readonly string[]): FolderGroup[] {
  const counts = new Map<string, number>();
  for (const path of paths) {
    const folder = dirname(path);
    counts.set(folder, (counts.get(folder) ?? 0) + 1);
  }
  const typeOf = readContentTypes();
  return [...counts]
    .map(([folder, count]) => ({ folder, count, contentType: typeOf(folder) }))
    .sort((a, b) => GROUP_ORDER[a.contentType] - GROUP_ORDER[b.contentType] || b.count - a.count);
}

/** A folder without a type of its own has that of its workspace. */
function readContentTypes(): (folder: string) => ContentTypeGroup {
  const rows = prepared<FlagsRow & { folder_path: string }>('SELECT * FROM folder_flags').all();
  const types = new Map(
    rows.map((row) => [normalizePath(row.folder_path), resolveContentTypeGroup(toFolderFlags(row))]),
  );
  const workspaces = listWorkspaces().map((workspace) => normalizePath(workspace.path));
  return (folder) => {
    const key = normalizePath(folder);
    const workspace = workspaces.find((root) => isKeyAtOrUnder(key, root));
    return types.get(key) ?? types.get(workspace ?? '') ?? 'default';
  };
}
