import { rootFinder } from '../../../../../common/paths';
import { fileNameOf, isPathWithin } from '../../../../lib/files/paths';
import type { FolderFlagsMap } from '../../../../lib/folders/folder-flags';
import { contentTypeLabel } from '../../../../lib/folders/folder-types';

export interface FolderMovePlan {
  source: string;
  /** The folder to move it into. */
  target: string;
  sourceName: string;
  targetName: string;
  /** The content type of the folder, which may have one of its own. */
  sourceType: string;
  /** The content type of the workspace that it would come into. */
  destType: string;
  /** The folder would leave its workspace for one that has another content type than it. */
  crossType: boolean;
  destWsRoot: string | null;
}

/** Null for a folder that would move into itself. */
export function planFolderMove(
  source: string,
  target: string,
  workspaces: readonly { path: string }[],
  flags: FolderFlagsMap,
): FolderMovePlan | null {
  if (isPathWithin(target, source)) return null;
  const rootOf = rootFinder(workspaces);
  const sourceRoot = rootOf(source);
  const targetRoot = rootOf(target);
  const surroundings = contentTypeLabel(sourceRoot && flags[sourceRoot.path]);
  const sourceType = flags[source] ? contentTypeLabel(flags[source]) : surroundings;
  const destType = contentTypeLabel(targetRoot && flags[targetRoot.path]);
  const staysAmongItsKind = surroundings === destType || sourceType === destType;
  return {
    source,
    target,
    sourceName: fileNameOf(source),
    targetName: fileNameOf(target),
    sourceType,
    destType,
    crossType: sourceRoot !== undefined && targetRoot !== undefined && !staysAmongItsKind,
    destWsRoot: targetRoot?.path ?? null,
  };
}
