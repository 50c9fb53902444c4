import { memo, type ReactElement, type RefObject, useState } from 'react';
import type {
  ContentTypeGroup,
  EnrichedFile,
  WorkspaceListEntry,
} from '../../../../../common/library/records';
import type { FileActions } from '../../files/file-actions';
import type { GridFile } from '../../grid/grid-file';
import { useThumbnailWarmup } from '../../grid/thumbnails/thumbnail-warmup';
import { type FileLists, useFileLists } from '../../lists/file-lists';
import { useFollowFolder } from '../follow-folder';
import { useListView } from '../list-controls';
import type { Navigation } from '../navigation';
import type { OpenFolder } from '../open-folder';
import type { ScreenActions } from '../screen-actions';
import { useScreen } from '../screen-state';
import type { FolderTypes } from '../tree-surroundings';
import { FolderCards } from './FolderCards';
import { FolderFiles } from './FolderFiles';
import { FolderToolbar } from './FolderToolbar';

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

/** The open folder: what to do with its files, and the files themselves. */
export const FolderView = memo(function FolderView(props: FolderViewProps): ReactElement {
  const { folder, folderTypes, navigation } = props;
  const [columns, setColumns] = useState(0);
  const [width, setWidth] = useState(0);
  const groupFolders = useScreen('groupFolders');
  const lists = useOpenFolderLists(folder, groupFolders !== null);
  return (
    <>
      <FolderToolbar {...props} lists={lists} measure={{ columns, width }} />
      {groupFolders ? (
        <FolderCards folders={groupFolders} folderTypes={folderTypes} onOpen={navigation.navigateToFolder} />
      ) : (
        <FolderFiles {...props} lists={lists} onColumnsChange={setColumns} onWidthChange={setWidth} />
      )}
    </>
  );
});

/** Out of sight, no file can be selected. */
const NONE_SHOWN: readonly GridFile[] = [];

function useOpenFolderLists({ path, contents }: OpenFolder, hidden: boolean): FileLists<EnrichedFile> {
  const refreshing = useScreen('refreshing');
  const lists = useFileLists(contents?.files, useListView(`${refreshing} ${path}`));
  const shown = contents ? lists.files : null;
  useFollowFolder(contents?.files, hidden ? NONE_SHOWN : shown);
  useThumbnailWarmup(lists.files, path);
  return lists;
}
