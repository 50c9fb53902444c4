import { useTranslation } from 'react-i18next';
import { openInSystem } from '../../../lib/files/files';
import { guarded } from '../state/questions';
import { screen } from '../state/screen-state';
import { deselect, selectAllFiles } from '../state/selection';
import type { GridBackgroundActionId } from './GridBackgroundMenu';

/** What the screen can do with its open folder. */
export interface OpenFolderActions {
  copySelection: () => void;
  pasteFiles: () => unknown;
  refreshFolder: () => unknown;
  forceRescanFolder: () => unknown;
}

/** Carries out the menu of the grid's background. Also over search results it speaks of the open folder. */
export function useBackgroundAction(
  actions: OpenFolderActions,
  pickFilesForImport: (folder: string) => unknown,
): (action: GridBackgroundActionId) => void {
  const { t } = useTranslation();
  return guarded((action: GridBackgroundActionId) => {
    const { selectedFolder: folder } = screen.get();
    const run: Record<GridBackgroundActionId, () => unknown> = {
      'open-explorer': () => folder && openInSystem(folder, t),
      paste: actions.pasteFiles,
      'select-all': selectAllFiles,
      'deselect-all': deselect,
      'upload-file': () => folder && pickFilesForImport(folder),
      refresh: actions.refreshFolder,
      'force-rescan': actions.forceRescanFolder,
    };
    run[action]();
  });
}
