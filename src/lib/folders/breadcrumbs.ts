import { useMemo } from 'react';
import { rootFinder } from '../../../common/paths';
import { fileNameOf, joinPath, segmentsOf } from '../files/paths';

export interface Breadcrumb {
  label: string;
  path: string;
}

interface NamedRoot {
  path: string;
  name?: string;
}

/** The steps from the workspace down to the folder; none for a folder outside all workspaces. */
export function folderBreadcrumbs(folder: string | null, workspaces: readonly NamedRoot[]): Breadcrumb[] {
  const root = folder === null ? undefined : rootFinder(workspaces)(folder);
  if (folder === null || !root) return [];
  const below = segmentsOf(folder).slice(segmentsOf(root.path).length);
  return [
    { label: root.name || fileNameOf(root.path), path: root.path },
    ...below.map((label, at) => ({ label, path: joinPath(root.path, ...below.slice(0, at + 1)) })),
  ];
}

export function useBreadcrumbs(folder: string | null, workspaces: readonly NamedRoot[]): Breadcrumb[] {
  return useMemo(() => folderBreadcrumbs(folder, workspaces), [folder, workspaces]);
}
