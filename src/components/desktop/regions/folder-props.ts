import type { RefObject } from 'react';
import type {
  ContentTypeGroup,
  EnrichedFile,
  FolderEntry,
  WorkspaceListEntry,
} from '../../../../common/library/records';
import type { FileActions } from '../../workspace/files/file-actions';
import type { OpenFolder } from '../../workspace/library/open-folder';
import type { ScreenActions } from '../../workspace/library/screen-actions';
import type { FolderTypes } from '../../workspace/library/tree-surroundings';
import type { FileLists } from '../../workspace/lists/file-lists';
import type { Navigation } from '../../workspace/state/navigation';

/* What the regions of the open folder hand down, each adding what it has found out. */

export interface FolderViewProps {
  folder: OpenFolder;
  workspaces: readonly WorkspaceListEntry[];
  folderTypes: FolderTypes;
  navigation: Navigation;
  actions: ScreenActions;
  fileActions: FileActions;
  searchInputRef: RefObject<HTMLInputElement | null>;
  addFolder: (group: ContentTypeGroup) => void;
  /** Looks again which drives are there. */
  checkSources: () => void;
}

export interface FolderFilesProps extends FolderViewProps {
  lists: FileLists<EnrichedFile>;
  /** Of the grid. */
  onWidthChange: (width: number) => void;
}

export interface FolderContentProps extends FolderFilesProps {
  folderPath: string;
  subfolders: readonly FolderEntry[];
}
