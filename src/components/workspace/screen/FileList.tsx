import { type ReactElement, useMemo } from 'react';
import { resolveVideoDurationLimits } from '../../../../common/video-duration';
import { useFolderContentType } from '../../../lib/folders/content-type-colors';
import { useSettings } from '../../../lib/settings/settings';
import { FileGrid } from '../grid/FileGrid';
import { FileTable } from './awaited';
import type { FolderContentProps } from './FolderContent';
import { setSortDirection, setSortField } from './FolderToolbar';
import { guarded } from './questions';
import { setterOf, useScreen } from './screen-state';
import { clearSelection, clickFile, lassoFiles, useSelectedFiles } from './selection';

/** The files as tiles or as a table. */
export function FileList(props: FolderContentProps): ReactElement {
  return useScreen('viewMode') === 'tiles' ? <Tiles {...props} /> : <Table {...props} />;
}

function Tiles(props: FolderContentProps): ReactElement {
  const { folderPath, folderTypes, onColumnsChange, onWidthChange } = props;
  const { flags, colors } = folderTypes;
  const { color } = useFolderContentType(folderPath, flags.data, colors, flags.isLoading);
  const { settings } = useSettings();
  // All agencies take the same lengths.
  const { minSec, maxSec } = resolveVideoDurationLimits(
    settings.videoMinSeconds,
    settings.videoMaxSeconds,
  ).adobe;
  return (
    <FileGrid
      {...useFileListProps(props)}
      thumbSize={useScreen('thumbSize')}
      locked={useScreen('gridLocked')}
      lockedCount={useScreen('gridLockedCount')}
      typeBadgeColor={color}
      flagColors={colors}
      videoMinSec={minSec}
      videoMaxSec={maxSec}
      onLassoSelect={lassoFiles}
      onColumnsChange={onColumnsChange}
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

const deselect = guarded(clearSelection);

/** What tiles and table have in common. */
function useFileListProps({ lists, folderPath, folderTypes, fileActions }: FolderContentProps) {
  const { flags, colors } = folderTypes;
  const selectedFiles = useSelectedFiles();
  return {
    files: lists.files,
    selectedPaths: useMemo(() => new Set(selectedFiles.map(({ path }) => path)), [selectedFiles]),
    hasClipboard: useScreen('copiedFiles').length > 0,
    typeBadgeLabel: useFolderContentType(folderPath, flags.data, colors, flags.isLoading).label,
    onSelectFile: clickFile,
    onDeselectAll: deselect,
    onContextAction: fileActions.handleContextAction,
  };
}
