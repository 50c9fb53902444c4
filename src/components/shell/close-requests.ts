import { useEffect } from 'react';
import type { CloseDecision } from '../../../common/desktop-bridge';
import { flushPendingSettingWrites } from '../../lib/client/pending-writes';
import { desktopApi } from '../../lib/shell/desktop';
import { getGridDirtyCount } from '../../lib/view/grid-edit-lock';
import { confirmExitEdit } from '../workspace/state/questions';

/** Hands the shell the answer to its close request; in a remote browser nobody asks. */
function answerCloseRequest(decision: CloseDecision): void {
  desktopApi().sendCloseDecision?.(decision);
}

/**
 * What has just been typed is saved before the window closes. Edits of several files wait for their Save button, so
 * the user is asked about them.
 */
export function useCloseRequests(): void {
  useEffect(() => desktopApi().onCloseRequested?.(decideClose) ?? askBeforeUnload(), []);
}

async function decideClose(): Promise<void> {
  if (getGridDirtyCount() > 0) {
    answerCloseRequest('defer');
    confirmExitEdit(closeAnew, { onCancel: () => answerCloseRequest('cancel') });
    return;
  }
  // The shell waits 5 s for the answer, so a write that hangs keeps no window open.
  await flushPendingSettingWrites();
  answerCloseRequest('quit');
}

/** There is no time limit any more for a request that was deferred. */
function closeAnew(): void {
  answerCloseRequest('cancel');
  desktopApi().quit?.();
}

/** In a browser's tab the browser itself asks. */
function askBeforeUnload(): () => void {
  const ask = (event: BeforeUnloadEvent) => {
    if (getGridDirtyCount() > 0) event.preventDefault();
  };
  window.addEventListener('beforeunload', ask);
  return () => window.removeEventListener('beforeunload', ask);
}
