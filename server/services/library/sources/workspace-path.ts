import { isAtOrBelow } from '../../../lib/path-key';
import { listWorkspaces } from './workspaces';

/**
 * Whether the path belongs to the library at all: it is a workspace or lies in one. Routes that change files
 * refuse every other path. Letter case plays no part, on any system.
 */
export function isInsideWorkspace(path: string): boolean {
  return listWorkspaces().some((workspace) => isAtOrBelow(path, workspace.path));
}
