import { useCallback } from 'react';
import { describeServerError } from '../../../../lib/client/api';
import { fileNameOf, isPathWithin, joinPath } from '../../../../lib/files/paths';
import type { FolderError } from '../../../../lib/folders/folders';
import { folderProcessingMarkers } from '../../../../lib/folders/processing-marks';
import { notify } from '../../../../lib/shell/toast';
import type { Translate } from '../../../../lib/text/i18n';
import {
  getGridDirtyCount,
  getGridLockEpoch,
  isGridEditLocked,
  unlockGridEdits,
} from '../../../../lib/view/grid-edit-lock';
import { useLatest } from '../../../../lib/view/use-latest';
import type { ConfirmExitEdit, ExitEditOptions } from '../../state/questions';

/** What stands around a folder move: whether it may start, what the user is asked, and how it is worded. */

/** How often the files at the destination are counted while the move runs. */
export const FOLDER_MOVE_POLL_MS = 1000;
/** The folder has moved on disk, but the database still has it where it was. */
export const MOVE_DIVERGED_CODE = 'folders.moveDiverged';

/** Where the folder will be. */
export function movedFolderPath(source: string, destination: string): string {
  return joinPath(destination, fileNameOf(source));
}

export function folderMoveErrorText(error: FolderError, t: Translate): string {
  const text = describeServerError(error, t);
  return error.message && !text.includes(error.message) ? `${text} — ${error.message}` : text;
}

/** Tells the user why the move cannot start now, if it cannot. */
export function refuseFolderMoveIfBusy(
  moveRunning: boolean,
  source: string,
  processingPaths: ReadonlySet<string> | undefined,
  t: Translate,
): boolean {
  const { ai, submission } = folderProcessingMarkers(source, processingPaths ?? new Set());
  if (moveRunning) notify.error(t('errors:folders.moveInProgress'));
  else if (ai || submission) notify.error(t('workspace:folderTree.moveWhileProcessing'));
  return moveRunning || ai || submission;
}

/** The user agreed to leave this one edit, and no later one. */
export interface MoveConsent {
  editSession: number;
}

export type ConfirmBeforeMove = (source: string, proceed: (consent?: MoveConsent) => void) => void;

export interface MoveRequest {
  source: string;
  /** Null when there was nothing to agree to; undefined while nobody has asked. */
  consent?: MoveConsent | null;
  processingPaths?: ReadonlySet<string>;
}

export interface MoveOptions {
  confirmBeforeMove?: ConfirmBeforeMove;
  processingPaths?: ReadonlySet<string>;
}

/** True when the move has to wait: `rerun` starts it again once the user has agreed. */
export function askMoveConsent<Request extends MoveRequest>(
  options: MoveOptions,
  request: Request,
  rerun: (request: Request) => void,
): boolean {
  if (!options.confirmBeforeMove || request.consent !== undefined) return false;
  options.confirmBeforeMove(request.source, (consent) => {
    const processingPaths = options.processingPaths ?? request.processingPaths;
    rerun({ ...request, consent: consent ?? null, processingPaths });
  });
  return true;
}

const EXIT_EDIT_BEFORE_MOVE: ExitEditOptions = {
  description: 'workspace:selection.exitEditConfirmMoveDescription',
  dirtyTitle: 'workspace:selection.exitEditConfirmDirtyTitleMove',
  dirtyConfirm: 'workspace:selection.exitEditConfirmDirtyDiscardMove',
  keepEditMode: true,
};

/** Asks only when files of the moving folder are being edited. Stays the same function. */
export function useConfirmExitEditBeforeMove(
  openFolder: string | null,
  confirmExitEdit: ConfirmExitEdit,
): ConfirmBeforeMove {
  const latest = useLatest({ openFolder, confirmExitEdit });
  return useCallback((source, proceed) => {
    const { openFolder, confirmExitEdit } = latest.current;
    if (!isGridEditLocked() || !openFolder || !isPathWithin(openFolder, source)) return proceed();
    const consent = { editSession: getGridLockEpoch() };
    confirmExitEdit(() => proceed(consent), EXIT_EDIT_BEFORE_MOVE);
  }, []);
}

/** The files being edited have moved away. Whoever agreed to that hears no more of it. */
export function endEditModeAfterMove(consent: MoveConsent | null | undefined, t: Translate): void {
  const count = getGridDirtyCount();
  const agreed = consent?.editSession === getGridLockEpoch();
  unlockGridEdits();
  if (agreed) return;
  if (count === 0) notify.warning(t('workspace:folderTree.moveEndedEditMode'));
  else notify.warning(t('workspace:folderTree.moveEndedEditModeDirty', { count }), { duration: Infinity });
}
