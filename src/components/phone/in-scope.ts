import i18next from 'i18next';
import { useMemo } from 'react';
import { SourceUnavailableError } from '../../lib/files/sources';
import type { UploadInputs } from '../../processing/runs/use-upload-targets';
import type { OpenFolder } from '../workspace/library/open-folder';
import type { GridFile } from '../workspace/lists/grid-file';
import { screen, useScreen } from '../workspace/state/screen-state';
import { useEditedFiles, useTargetFiles } from '../workspace/state/selection';

const NO_FILES: readonly GridFile[] = [];

export const useShownFiles = () => useScreen('shownFiles') ?? NO_FILES;

/** What the buttons act on while nothing is chosen: here the filter only narrows the view. */
export const listedFilesOf = (folder: OpenFolder) => folder.contents?.files ?? NO_FILES;

/** Said behind the question before files leave, for the tiles do not show these. */
export function hiddenAmong(files: readonly GridFile[]): string {
  const shown = new Set((screen.get().shownFiles ?? files).map(({ path }) => path));
  const count = files.filter(({ path }) => !shown.has(path)).length;
  return count > 0 ? ` ${i18next.t('workspace:mobile.hiddenByFilter', { count })}` : '';
}

/** The selected files, or else the one that was tapped. The editor keeps them while their drive is away. */
export function useEditedInScope(folderError: Error | null): GridFile[] {
  const selected = useEditedFiles(folderError);
  const active = useScreen('activeFile');
  const away = folderError instanceof SourceUnavailableError ? folderError.state : undefined;
  return useMemo(() => {
    if (selected.length > 0 || !active) return selected;
    return [away ? { ...active, sourceUnavailable: away } : active];
  }, [selected, active, away]);
}

export function useUploadInputs(listed: readonly GridFile[]): UploadInputs {
  return {
    folder: useScreen('selectedFolder'),
    selectedFiles: useTargetFiles(),
    folderFiles: listed,
  };
}
