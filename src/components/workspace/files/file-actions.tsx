/*
 * Joins deleting, renaming, importing, marking and the video tools into one hook that returns
 * actions to call and dialogs to render. Each render gathers its callbacks into `services`, and
 * `useLatest` holds the newest set. The actions are built once and reach that set through a
 * getter. Calling one starts a flow whose state lives in the hook; that state opens a dialog, and
 * the answer given there leads to the work on the files.
 */
import { type ReactNode, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useFileOperations } from '../../../lib/files/file-operations';
import { notify } from '../../../lib/shell/toast';
import { formatErrorSummary } from '../../../lib/text/format';
import { useLatest } from '../../../lib/view/use-latest';
import { discardEditsOf } from '../../../processing/edits/pending-edits';
import { atFirstUse } from '../../common/at-first-use';
import { ConfirmDialog } from '../../common/ConfirmDialog';
import { useUploadMarkActions } from '../../deliveries/UploadMarks';
import { useStatusMarkActions } from '../../statuses/StatusMarks';
import type { GridFile } from '../lists/grid-file';
import { guarded } from '../state/questions';
import { clearSelection, forgetFiles, getSelectedFiles } from '../state/selection';
import {
  type ContextActionHandler,
  type ContextActionServices,
  createContextActionHandler,
} from './context-actions-handler';
import { useDeleteConfirm } from './delete-confirm';
import { DuplicateImportDialog } from './import/DuplicateImportDialog';
import { useFileImport } from './import/file-import';
import { UploadProgressDialog } from './import/UploadProgressDialog';
import { RenameDialog, useRenameFlow } from './rename/RenameDialog';
import { useFpsFixFlow, useMuteAudioFlow } from './video/video-tools';

/**
 * The import sits inside a function, so the dialog's code is loaded when that function is called
 * and not together with this module. The two below work the same way.
 */
const FilePropertiesDialog = atFirstUse(
  async () => (await import('./FilePropertiesDialog')).FilePropertiesDialog,
);
const FpsFixDialog = atFirstUse(async () => (await import('./video/FpsFixDialog')).FpsFixDialog);
const MuteAudioDialog = atFirstUse(async () => (await import('./video/MuteAudioDialog')).MuteAudioDialog);

/**
 * These callbacks belong to the caller, who knows the folder on screen. The hook adds the other
 * services itself.
 */
interface FileActionsOptions
  extends Pick<
    ContextActionServices,
    'blockAction' | 'pasteFiles' | 'refreshFolder' | 'forceRescanFolder' | 'moveFiles'
  > {
  /** Told when files have new names, which a search still knows by their old ones. */
  onRenamed: () => void;
}

export interface FileActions {
  handleContextAction: ContextActionHandler;
  renameFiles: (files: readonly GridFile[]) => void;
  renameSelection: () => void;
  /** Asks first. */
  deleteSelection: () => void;
  pickFilesForImport: (folder: string) => void;
}

/**
 * Everything that can be done with files on disk. `fileActions` stays the same object at every render; the
 * `dialogs` must be on the page.
 */
export function useFileActions(
  options: FileActionsOptions,
  isTouchLayout = false,
): {
  fileActions: FileActions;
  dialogs: ReactNode;
} {
  const { t } = useTranslation(['workspace', 'common']);
  const operations = useFileOperations();
  // Null while no properties are shown. The file set here is both the content of the dialog and
  // the reason it is open.
  const [propertiesFile, setPropertiesFile] = useState<GridFile | null>(null);
  const { confirmFileDelete, dialogProps: deleteDialogProps } = useDeleteConfirm();
  // Wraps the operation so that the caller hears of new names after a partial success too: one
  // file renamed and one refused still calls `onRenamed`. The outcome is passed on whole, because
  // the rename flow needs its errors.
  const renameFiles: typeof operations.renameFiles = async (...request) => {
    const outcome = await operations.renameFiles(...request);
    if (outcome.renamed.length > 0) options.onRenamed();
    return outcome;
  };
  const rename = useRenameFlow(renameFiles, clearSelection);
  const fpsFix = useFpsFixFlow(operations, t);
  const statusMarks = useStatusMarkActions();
  const uploadMarks = useUploadMarkActions();
  const mute = useMuteAudioFlow(operations, t);
  const { pickFilesForImport, uploadDialogProps, duplicateDialogProps, pickerInput } =
    useFileImport(isTouchLayout);

  // Asks, deletes, then tidies up after what the server reports as deleted. Those files lose their
  // pending edits and their place in the screen state, while the ones with errors keep both and
  // are listed in a message.
  const deleteFiles = async (files: readonly GridFile[]) => {
    // Also ends here for an empty list, or while an earlier question is still open:
    // `confirmFileDelete` answers false to both at once.
    if (!(await confirmFileDelete(files))) return;
    const { deleted, errors } = await notify.during(
      t('contextMenu.deleting', { count: files.length }),
      operations.deleteFiles(files),
    );
    // Else their editor would say that what was typed for them is lost.
    discardEditsOf(deleted);
    // Takes the paths the server confirmed, not the files asked for. Otherwise a file that could
    // not be deleted would drop out of the selection although it is still on disk.
    forgetFiles(deleted);
    if (errors.length === 0) return;
    notify.error(formatErrorSummary(t('contextMenu.deleteErrorAlert'), errors));
  };

  // The caller's options are spread first, so an entry made here wins if both should ever have the
  // same name.
  const services: ContextActionServices = {
    ...options,
    t,
    pickFilesForImport,
    renameFiles: rename.startRename,
    deleteFiles,
    muteVideos: mute.start,
    fixFrameRates: fpsFix.start,
    showProperties: setPropertiesFile,
    markStatus: statusMarks.ask,
    markUploads: uploadMarks.ask,
  };
  const latest = useLatest(services);
  // The empty dependency list keeps the object the same at every render. Handing over `services`
  // directly would tie the actions to the callbacks of the first render; the getter looks them up
  // at each call.
  const fileActions = useMemo(() => createFileActions(() => latest.current), []);

  // The dialogs loaded on demand are mounted only while they have something to show. The delete
  // question stays mounted, because its words must remain while it fades away.
  const dialogs = (
    <>
      <RenameDialog {...rename.dialogProps} />
      {propertiesFile && (
        <FilePropertiesDialog file={propertiesFile} onClose={() => setPropertiesFile(null)} />
      )}
      {fpsFix.dialogProps.open && <FpsFixDialog {...fpsFix.dialogProps} />}
      {mute.dialogProps.open && <MuteAudioDialog {...mute.dialogProps} />}
      <ConfirmDialog {...deleteDialogProps} />
      {statusMarks.dialog}
      {uploadMarks.dialog}
      <DuplicateImportDialog {...duplicateDialogProps} />
      <UploadProgressDialog {...uploadDialogProps} />
      <input type="file" multiple hidden {...pickerInput} />
    </>
  );
  return { fileActions, dialogs };
}

/**
 * Stands outside the hook, so that no value of a single render can slip into these long-lived
 * functions. Everything has to come through `services()`.
 */
function createFileActions(services: () => ContextActionServices): FileActions {
  return {
    handleContextAction: createContextActionHandler(services),
    // Takes the files as given and is not `guarded`. The two below start from the selection and
    // are.
    renameFiles: (files) => services().renameFiles(files),
    renameSelection: guarded(() => services().renameFiles(getSelectedFiles())),
    deleteSelection: guarded(() => services().deleteFiles(getSelectedFiles())),
    pickFilesForImport: (folder) => services().pickFilesForImport(folder),
  };
}
