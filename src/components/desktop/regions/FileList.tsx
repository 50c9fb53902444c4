import type { ReactElement } from 'react';
import { useFolderContentType } from '../../../lib/folders/content-type-colors';
import { FileGrid } from '../../workspace/grid/FileGrid';
import { FileTable } from '../../workspace/grid/FileTable';
import {
  setSortDirection,
  setSortField,
  useSelectionControls,
  useTileControls,
} from '../../workspace/grid/list-controls';
import { setterOf, useScreen } from '../../workspace/state/screen-state';
import type { FolderContentProps } from './folder-props';

/** The files as tiles or as a table. */
export function FileList(props: FolderContentProps): ReactElement {
  return useScreen('viewMode') === 'tiles' ? <Tiles {...props} /> : <Table {...props} />;
}

function Tiles(props: FolderContentProps): ReactElement {
  const { folderPath, folderTypes, onWidthChange } = props;
  const { flags, colors } = folderTypes;
  const { color } = useFolderContentType(folderPath, flags.data, colors, flags.isLoading);
  return (
    <FileGrid
      {...useFileListProps(props)}
      {...useTileControls()}
      typeBadgeColor={color}
      flagColors={colors}
      onWidthChange={onWidthChange}
    />
  );
}

const setColumnWidths = setterOf('columnWidths');

function Table(props: FolderContentProps): ReactElement {
  return (
    <FileTable
      {...useFileListProps(props)}
      sortField={useScreen('sortField')}
      onSortChange={setSortField}
      sortDirection={useScreen('sortDirection')}
      onSortDirectionChange={setSortDirection}
      columnWidths={useScreen('columnWidths')}
      onColumnWidthsChange={setColumnWidths}
    />
  );
}

/** What tiles and table have in common. */
function useFileListProps({ lists, folderPath, folderTypes, fileActions }: FolderContentProps) {
  const { flags, colors } = folderTypes;
  return {
    ...useSelectionControls(),
    files: lists.files,
    hasClipboard: useScreen('copiedFiles').length > 0,
    typeBadgeLabel: useFolderContentType(folderPath, flags.data, colors, flags.isLoading).label,
    onContextAction: fileActions.handleContextAction,
  };
}
