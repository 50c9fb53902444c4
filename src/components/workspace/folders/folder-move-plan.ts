import { fileNameOf, isPathWithin, rootFinder } from '../../../lib/files/paths';
import type { FolderFlagsMap } from '../../../lib/folders/folder-flags';
import { contentTypeLabel } from '../../../lib/folders/folder-types';

export interface FolderMovePlan {
  source: string;
  /** The folder to move it into. */
  target: string;
  sourceName: string;
  targetName: string;
  /** The content types of the workspaces that hold the two. */
  sourceType: string;
  destType: string;
  /** The folder would come into a workspace of another content type. */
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
  const sourceType = contentTypeLabel(sourceRoot && flags[sourceRoot.path]);
  const destType = contentTypeLabel(targetRoot && flags[targetRoot.path]);
  return {
    source,
    target,
    sourceName: fileNameOf(source),
    targetName: fileNameOf(target),
    sourceType,
    destType,
    crossType: sourceRoot !== undefined && targetRoot !== undefined && sourceType !== destType,
    destWsRoot: targetRoot?.path ?? null,
  };
}
