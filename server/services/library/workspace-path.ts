import { resolve, sep } from 'node:path';
import { listWorkspaces } from './workspaces';

/**
 * Whether the path belongs to the library at all: it is a workspace or lies in one. Routes that change files
 * refuse every other path. Letter case plays no part, on any system.
 */
export function isInsideWorkspace(path: string): boolean {
  const target = resolve(path).toLowerCase();
  return listWorkspaces().some((workspace) => {
    const root = resolve(workspace.path).toLowerCase();
    return target === root || target.startsWith(root.endsWith(sep) ? root : root + sep);
  });
}
