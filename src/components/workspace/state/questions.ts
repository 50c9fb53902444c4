import {
  getGridDirtyCount,
  isGridEditLocked,
  isGridEditSaving,
  onGridEditChange,
  unlockGridEdits,
} from '../../../lib/view/grid-edit-lock';
import type { Question } from './question-types';
import { screen } from './screen-state';

export function ask(question: Question): void {
  // One that is still open counts as declined.
  answerQuestion(false);
  screen.set({ question });
}

export function answerQuestion(agreed: boolean): void {
  const { question } = screen.get();
  screen.set({ question: null });
  if (agreed) question?.onConfirm();
  else question?.onCancel?.();
}

/** How the question whether to leave the edit mode differs from the usual one. The texts are keys. */
export interface ExitEditOptions {
  description?: string;
  dirtyTitle?: string;
  dirtyConfirm?: string;
  /** Leaves it to the caller to end the edit mode. */
  keepEditMode?: boolean;
  onCancel?: () => void;
}

export type ConfirmExitEdit = (onConfirm: () => void, options?: ExitEditOptions) => void;

/**
 * Whatever would take the files away from under an edit of several goes through here. Who agrees loses what
 * was not saved.
 */
export const confirmExitEdit: ConfirmExitEdit = (onConfirm, options = {}) => {
  if (isGridEditSaving()) leaveAfterSave(() => exitEdit(onConfirm, options), options.onCancel);
  else exitEdit(onConfirm, options);
};

const exitEdit: ConfirmExitEdit = (onConfirm, options = {}) => {
  if (!isGridEditLocked()) return onConfirm();
  ask({
    ...exitEditWording(getGridDirtyCount(), options),
    onConfirm: () => {
      if (!options.keepEditMode) unlockGridEdits();
      onConfirm();
    },
    onCancel: options.onCancel,
  });
};

/** A server that does not answer, as when the computer has gone to sleep, must not hold the user. */
const LONGEST_WAIT_MS = 5000;
let isLeaving = false;

/**
 * What is being saved cannot be discarded any more, and once it is saved there is nothing to ask. As under an open
 * question, whatever else is pressed meanwhile does nothing.
 */
function leaveAfterSave(leave: () => void, onCancel?: () => void): void {
  if (isLeaving) {
    onCancel?.();
    return;
  }
  isLeaving = true;
  const goOn = () => {
    clearTimeout(timer);
    stop();
    isLeaving = false;
    leave();
  };
  const timer = setTimeout(goOn, LONGEST_WAIT_MS);
  const stop = onGridEditChange(() => {
    if (!isGridEditSaving()) goOn();
  });
}

export function guardFolderSwitch(onConfirm: () => void, onCancel?: () => void): void {
  confirmExitEdit(onConfirm, {
    description: 'workspace:selection.exitEditConfirmCleanDescription',
    dirtyTitle: 'workspace:selection.exitEditConfirmDirtyTitle',
    dirtyConfirm: 'workspace:selection.exitEditConfirmDirtyDiscard',
    onCancel,
  });
}

/** The same action, but it asks first. */
export function guarded<Values extends unknown[]>(
  action: (...values: Values) => void,
): (...values: Values) => void {
  return (...values) => confirmExitEdit(() => action(...values));
}

function exitEditWording(
  unsaved: number,
  { description, dirtyTitle, dirtyConfirm }: ExitEditOptions,
): Omit<Question, 'onConfirm'> {
  if (unsaved === 0) {
    return {
      title: { key: 'workspace:selection.exitEditConfirmCleanTitle' },
      description: { key: description ?? 'workspace:selection.exitEditConfirmGenericDescription' },
      confirm: { key: 'workspace:selection.exitEditConfirmCleanContinue' },
    };
  }
  return {
    title: {
      key: dirtyTitle ?? 'workspace:metadata.discardConfirmTitle',
      values: { count: unsaved },
    },
    confirm: { key: dirtyConfirm ?? 'workspace:selection.exitEditConfirmDirtyDiscardContinue' },
    destructive: true,
  };
}
