/*
 * Turns an action id and a clicked file into the work behind it. The handler fetches the current
 * services at each call, widens the file to its targets and lets `blockAction` stop everything.
 * What remains takes one of three ways: properties open directly, marks go through `setMarks`, and
 * the rest is looked up in the table that `actionsFor` builds. The last two ways run inside
 * `confirmExitEdit`, so an open edit gets its say before files are touched.
 */
import { TRACKED_AGENCIES, type TrackedAgency } from '../../../../common/agencies/agencies';
import { type FilesToMark, filesToMark } from '../../../lib/agencies/deliveries/upload-marks';
import {
  parseStatusMarkActionId,
  type StatusMarkActionId,
  type StatusMarkRequest,
} from '../../../lib/agencies/statuses/status-marks';
import {
  parseUploadMarkActionId,
  type UploadMarkActionId,
  type UploadMarkRequest,
} from '../../../lib/agencies/upload-targets';
import { copyText, openWithApp, showInFolder } from '../../../lib/files/files';
import type { Translate } from '../../../lib/text/i18n';
import { requestStatusRefresh } from '../../../processing/approvals/status-refresh';
import { statusRefreshFilesLabel } from '../../../processing/approvals/status-refresh-texts';
import { askForHints } from '../../ai/entry-points';
import { openScheduleDialog } from '../../schedule/schedule-request';
import { submitDirectly } from '../../submit/entry-points';
import type { GridFile } from '../lists/grid-file';
import type { ContextActionId } from '../state/context-actions';
import { confirmExitEdit } from '../state/questions';
import { screen } from '../state/screen-state';
import { deselect, selectAllFiles, targetsOf } from '../state/selection';

type FilesAction = (files: readonly GridFile[]) => void;

/** What the actions need of the screen and its dialogs. */
export interface ContextActionServices {
  t: Translate;
  /** Tells the user when the drive of the files is away and the action needs it. */
  blockAction: (action: ContextActionId, files: readonly GridFile[]) => boolean;
  pasteFiles: () => void;
  refreshFolder: () => void;
  forceRescanFolder: () => void;
  pickFilesForImport: (folder: string) => void;
  /** Asks for the folder, and moves the files there. */
  moveFiles: FilesAction;
  renameFiles: FilesAction;
  /** Asks first. */
  deleteFiles: FilesAction;
  muteVideos: FilesAction;
  fixFrameRates: FilesAction;
  showProperties: (file: GridFile) => void;
  /** Asks first. */
  markUploads: (request: UploadMarkRequest, scope: FilesToMark) => void;
  /** Asks first. */
  markStatus: (request: StatusMarkRequest, scope: FilesToMark) => void;
}

/**
 * The file is the one that was clicked. Callers need not work out the selection, since the handler
 * does so itself.
 */
export type ContextActionHandler = (action: ContextActionId, file: GridFile) => void;

/** Carries out what a menu or a key asked for, on the selection when the file is part of it. */
export function createContextActionHandler(services: () => ContextActionServices): ContextActionHandler {
  return (action, file) => {
    // A getter instead of the services themselves: the handler can be created once and still call
    // the callbacks of the moment.
    const { blockAction, showProperties } = services();
    const targets = targetsOf(file);
    // Comes before the question about an open edit, so nobody is asked to leave an edit for an
    // action that cannot run anyway.
    if (blockAction(action, targets)) return;
    // Only looks at the file: an open edit is in no danger.
    if (action === 'properties') showProperties(file);
    else if (isMark(action)) confirmExitEdit(() => setMarks(action, targets, services()));
    else confirmExitEdit(() => actionsFor(file, targets, services())[action]());
  };
}

type MarkActionId = StatusMarkActionId | UploadMarkActionId;

/**
 * Besides answering, this narrows the type: where it is false, the id that is left is a key of the
 * table in `actionsFor`.
 */
function isMark(action: ContextActionId): action is MarkActionId {
  return !!(parseStatusMarkActionId(action) ?? parseUploadMarkActionId(action));
}

/**
 * Parses the id again because `isMark` passes on only a yes or no. The scope is worked out once
 * from all targets and serves either kind of mark.
 */
function setMarks(action: MarkActionId, targets: readonly GridFile[], services: ContextActionServices): void {
  const scope = filesToMark(targets);
  const status = parseStatusMarkActionId(action);
  const upload = parseUploadMarkActionId(action);
  if (status) services.markStatus(status, scope);
  if (upload) services.markUploads(upload, scope);
}

/**
 * The return type demands an entry for each id that is neither properties nor a mark. A new id in
 * `ContextActionId` therefore does not compile until it has one here.
 */
function actionsFor(
  file: GridFile,
  targets: readonly GridFile[],
  services: ContextActionServices,
): Record<Exclude<ContextActionId, 'properties' | MarkActionId>, () => void> {
  const paths = targets.map(({ path }) => path);
  // Returns a function, so the label is put together when the action runs and not while the table
  // is built.
  const refreshStatus = (agency: TrackedAgency) => () =>
    void requestStatusRefresh(agency, { files: paths }, statusRefreshFilesLabel(targets, services.t, agency));
  // Building the table starts nothing: its entries are functions, and the handler calls the one it
  // picked. Opening the app or the folder uses `file` alone, while the entries that take `targets`
  // or `paths` cover the whole selection.
  return {
    'open-app': () => openWithApp(file.path, services.t),
    'open-explorer': () => showInFolder(file.path, services.t),
    'copy-path': () => copyText(paths.join('\n'), services.t),
    // Keeps the paths in the screen state for a later paste. The text clipboard belongs to
    // `copy-path`, which joins them one to a line.
    copy: () => screen.set({ copiedFiles: paths }),
    paste: services.pasteFiles,
    'move-to': () => services.moveFiles(targets),
    'select-all': selectAllFiles,
    'deselect-all': deselect,
    'upload-file': () => {
      // Read when the action runs. With no folder open there is nowhere to import to, and nothing
      // happens.
      const { selectedFolder } = screen.get();
      if (selectedFolder) services.pickFilesForImport(selectedFolder);
    },
    rename: () => services.renameFiles(targets),
    delete: () => services.deleteFiles(targets),
    'generate-ai': () => void askForHints(targets),
    // The dialog is given the whole list of tracked agencies, unlike the submit entries below,
    // which name one each.
    schedule: () => openScheduleDialog(targets, TRACKED_AGENCIES),
    'submit-adobe': () => void submitDirectly('adobe', targets),
    'submit-shutterstock': () => void submitDirectly('shutterstock', targets),
    'submit-getty': () => void submitDirectly('getty', targets),
    'ms-adobe-refresh': refreshStatus('adobe'),
    'ms-shutter-refresh': refreshStatus('shutterstock'),
    'mute-video': () => services.muteVideos(targets),
    'fix-fps': () => services.fixFrameRates(targets),
    refresh: services.refreshFolder,
    'force-rescan': services.forceRescanFolder,
  };
}
