import { Activity, memo, type ReactElement, useState } from 'react';
import type { EnrichedFile } from '../../../../common/library/records';
import { useListView } from '../../workspace/grid/list-controls';
import { useThumbnailWarmup } from '../../workspace/grid/thumbnails/thumbnail-warmup';
import type { OpenFolder } from '../../workspace/library/open-folder';
import { type FileLists, useFileLists } from '../../workspace/lists/file-lists';
import type { GridFile } from '../../workspace/lists/grid-file';
import { useFollowFolder } from '../../workspace/state/follow-folder';
import { tabShowsGrid } from '../../workspace/state/panel-tabs';
import { useScreen } from '../../workspace/state/screen-state';
import { FolderCards } from './FolderCards';
import { FolderFiles } from './FolderFiles';
import { FolderToolbar } from './FolderToolbar';
import type { FolderViewProps } from './folder-props';

/** The open folder: what to do with its files, and the files themselves. */
export const FolderView = memo(function FolderView(props: FolderViewProps): ReactElement {
  const { folder, folderTypes, navigation } = props;
  const [gridWidth, setGridWidth] = useState(0);
  const groupFolders = useScreen('groupFolders');
  const lists = useOpenFolderLists(folder, groupFolders !== null);
  // Behind the releases the lists go on following the folder: the panels at the right still act on a selection.
  return (
    <Activity mode={tabShowsGrid(useScreen('leftTab')) ? 'visible' : 'hidden'}>
      <FolderToolbar {...props} lists={lists} gridWidth={gridWidth} />
      {groupFolders ? (
        <FolderCards folders={groupFolders} folderTypes={folderTypes} onOpen={navigation.navigateToFolder} />
      ) : (
        <FolderFiles {...props} lists={lists} onWidthChange={setGridWidth} />
      )}
    </Activity>
  );
});

/** Out of sight, no file can be selected. */
const NONE_SHOWN: readonly GridFile[] = [];

function useOpenFolderLists({ path, contents, error }: OpenFolder, hidden: boolean): FileLists<EnrichedFile> {
  const refreshing = useScreen('refreshing');
  const lists = useFileLists(contents?.files, useListView(`${refreshing} ${path}`));
  const shown = contents ? lists.files : null;
  useFollowFolder({ contents, error }, hidden ? NONE_SHOWN : shown);
  useThumbnailWarmup(lists.filteredFiles, path);
  return lists;
}
