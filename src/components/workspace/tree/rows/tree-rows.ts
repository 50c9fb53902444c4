import type {
  ContentTypeGroup,
  FolderEntry,
  FolderFlags,
  SourceState,
  WorkspaceListEntry,
} from '../../../../../common/library/records';
import type { UnavailableSourceState } from '../../../../lib/files/sources';
import type { FolderFlagsMap } from '../../../../lib/folders/folder-flags';
import type { TreeGroup } from '../../folders/workspace-groups';

/*
 * The tree as a flat list of what is open, top to bottom. Only a screenful of it is ever in the page, so its
 * length may be that of the whole library.
 */

interface RowOf<Kind extends string> {
  kind: Kind;
  key: string;
  group: ContentTypeGroup;
  /** How deep assistive programs say it lies; 1 at the top. */
  level: number;
  open: boolean;
}

export interface GroupRow extends RowOf<'group'> {
  info: TreeGroup;
}

export interface RootRow extends RowOf<'root'> {
  path: string;
  name: string;
  /** The id of the workspace, on the rows below it too. */
  root: number;
  /** That of the workspace, on the rows below it too. */
  availability: SourceState;
  flags?: FolderFlags;
  canOpen: true;
}

export interface UnavailableRow extends RowOf<'unavailable'> {
  root: number;
  state: UnavailableSourceState;
}

export interface SubfolderRow extends RowOf<'subfolder'> {
  path: string;
  name: string;
  root: number;
  availability: SourceState;
  parent: string;
  /** 1 for what lies directly in a workspace. */
  depth: number;
  flags?: FolderFlags;
  /** False once the folder is known to hold no other. */
  canOpen: boolean;
}

export type FolderRow = RootRow | SubfolderRow;
export type TreeRow = GroupRow | FolderRow | UnavailableRow;

/** In px. All rows of a kind are equally high, so that nothing needs measuring. */
export const ROW_HEIGHTS: Readonly<Record<TreeRow['kind'], number>> = {
  group: 28,
  root: 26,
  unavailable: 20,
  subfolder: 24,
};

export function isFolderRow(row: TreeRow | undefined): row is FolderRow {
  return row?.kind === 'root' || row?.kind === 'subfolder';
}

/** Paths as the server writes them. */
export type OpenFolders = ReadonlySet<string>;

interface TreeState {
  showHeaders: boolean;
  openGroups: ReadonlySet<ContentTypeGroup>;
  openFolders: OpenFolders;
  /** What is known of the folders in a folder. */
  subfolders: ReadonlyMap<string, readonly FolderEntry[]>;
  flags: FolderFlagsMap;
}

export function rowsOfGroup(group: TreeGroup, state: TreeState): TreeRow[] {
  const { showHeaders, openGroups } = state;
  const rows: TreeRow[] = [];
  const open = !showHeaders || openGroups.has(group.id);
  if (showHeaders) {
    rows.push({ kind: 'group', key: group.id, group: group.id, level: 1, open, info: group });
  }
  if (open) for (const root of group.roots) addRoot(rows, group.id, root, state);
  return rows;
}

function addRoot(
  rows: TreeRow[],
  group: ContentTypeGroup,
  { id, path, name, availability }: WorkspaceListEntry,
  state: TreeState,
): void {
  const open = state.openFolders.has(path);
  const level = state.showHeaders ? 2 : 1;
  const flags = state.flags[path];
  const common = { group, level, root: id };
  rows.push({ ...common, kind: 'root', key: `${id}`, open, path, name, availability, flags, canOpen: true });
  if (!open) return;
  if (availability !== 'ok') {
    rows.push({ ...common, kind: 'unavailable', key: `${id}!`, open: false, state: availability });
  }
  addSubfolders(rows, { ...common, availability, path, flags, depth: 0 }, state);
}

type Parent = Pick<SubfolderRow, 'group' | 'level' | 'root' | 'availability' | 'path' | 'flags' | 'depth'>;

function addSubfolders(rows: TreeRow[], parent: Parent, state: TreeState): void {
  const { group, root, availability } = parent;
  const depth = parent.depth + 1;
  const level = parent.level + 1;
  for (const { name, path } of state.subfolders.get(parent.path) ?? []) {
    const open = state.openFolders.has(path);
    // Until the server has told a folder's own type it is that of the folder around it.
    const flags = state.flags[path] ?? parent.flags;
    const canOpen = state.subfolders.get(path)?.length !== 0;
    const key = `${root}:${path}`;
    rows.push({
      kind: 'subfolder',
      key,
      group,
      level,
      open,
      path,
      name,
      root,
      availability,
      parent: parent.path,
      depth,
      flags,
      canOpen,
    });
    if (open) addSubfolders(rows, { group, level, root, availability, path, flags, depth }, state);
  }
}

export function heightOf(rows: readonly TreeRow[]): number {
  return rows.reduce((height, { kind }) => height + ROW_HEIGHTS[kind], 0);
}
