import type { WorkspaceListEntry } from '../../../../common/library/records';
import type { FolderFlagsMap } from '../../../lib/folders/folder-flags';
import { type ContentTypeGroupInfo, getWorkspaceGroup } from '../../../lib/folders/folder-types';

export interface TreeGroup extends ContentTypeGroupInfo {
  roots: WorkspaceListEntry[];
}

export function groupWorkspaces(
  workspaces: readonly WorkspaceListEntry[],
  groups: readonly ContentTypeGroupInfo[],
  flags: FolderFlagsMap,
): TreeGroup[] {
  return groups.map((group) => ({
    ...group,
    roots: workspaces.filter(({ path }) => getWorkspaceGroup(flags[path]) === group.id),
  }));
}
