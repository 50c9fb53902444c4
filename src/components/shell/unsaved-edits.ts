import { within } from '../../../common/within';
import { flushPendingSettingWrites } from '../../lib/client/pending-writes';
import { countUnsavedFiles, discardPendingEdits } from '../../processing/edits/pending-edits';
import { ask } from '../workspace/state/questions';

/** The shell closes the window by itself when it has had no answer for 5 s. */
const PATIENCE_MS = 4000;

/** Stores what has just been typed. False when edits of files are left that a closing window would drop. */
export async function saveBeforeClose(): Promise<boolean> {
  await within(PATIENCE_MS, flushPendingSettingWrites());
  return countUnsavedFiles() === 0;
}

export function askToDiscardEdits(onDiscarded: () => void, onCancel: () => void): void {
  ask({
    title: { key: 'workspace:metadata.unsavedAtCloseTitle', values: { count: countUnsavedFiles() } },
    description: { key: 'workspace:metadata.unsavedAtCloseBody' },
    confirm: { key: 'workspace:selection.exitEditConfirmDirtyDiscardContinue' },
    destructive: true,
    onConfirm: () => {
      discardPendingEdits();
      onDiscarded();
    },
    onCancel,
  });
}
