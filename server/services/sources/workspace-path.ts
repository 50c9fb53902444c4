import { isAtOrBelow } from '../../lib/path-key';
import { listWorkspaces } from './workspaces';

/**
 * Whether the paths belong to the library at all: each is a workspace or lies in one. Routes that change files
 * refuse every other path. Letter case plays no part, on any system.
 */
export function areInWorkspaces(paths: readonly string[]): boolean {
  const workspaces = listWorkspaces();
  return paths.every((path) => workspaces.some((workspace) => isAtOrBelow(path, workspace.path)));
}

export function isInsideWorkspace(path: string): boolean {
  return areInWorkspaces([path]);
}
