import { memo, type ReactElement } from 'react';
import { filesNotUploadedTo, type UploadTargetKey } from '../../lib/agencies/upload-targets';
import { actionFolderForTab } from '../../lib/agencies/work-scope';
import type { GridFile } from '../workspace/lists/grid-file';
import { guarded } from '../workspace/state/questions';
import { screen, useScreen } from '../workspace/state/screen-state';
import { getFilesInView, selectAnew, useFilesInView, useSelectedFiles } from '../workspace/state/selection';
import { CsvExportBar } from './CsvExport';
import type { CardInputs } from './cards/UploadCard';
import { FtpDestinationsArea } from './destinations/FtpDestinationsArea';
import { UntrackedAgencySection } from './untracked/UntrackedAgencySection';

const NO_FILES: readonly GridFile[] = [];

/** Every way out for files that brings no verdict back: untracked agencies, the user's own servers, CSV files. */
export const Deliveries = memo(function Deliveries(): ReactElement {
  const folder = actionFolderForTab(useScreen('leftTab'), useScreen('selectedFolder'));
  const filesInView = useFilesInView();
  const inputs: CardInputs = {
    folder,
    selectedFiles: useSelectedFiles(),
    folderFiles: folder === null ? NO_FILES : filesInView,
    onSelectNotUploaded: folder === null ? undefined : selectNotUploaded,
  };
  return (
    <>
      <UntrackedAgencySection inputs={inputs} />
      <FtpDestinationsArea inputs={inputs} />
      {folder !== null && <CsvExportBar folder={folder} selectedFiles={inputs.selectedFiles} />}
    </>
  );
});

const selectNotUploaded = guarded((target: UploadTargetKey) => {
  const files = filesNotUploadedTo(getFilesInView(), target);
  selectAnew(files.map(({ path }) => path));
  screen.set({ activeFile: files[0] ?? null });
});
