import { useEffect } from 'react';
import { uploads } from '../../lib/files/upload';
import { desktopApi } from '../../lib/shell/desktop';
import { getGridDirtyCount } from '../../lib/view/grid-edit-lock';
import { answerCloseRequest, askIfBusy } from '../../processing/closing';
import { hasFailedEdits, saveAllEdits, sendPendingEditsAndLeave } from '../../processing/edits/pending-edits';
import { confirmExitEdit } from '../workspace/state/questions';
import { askToDiscardEdits, saveBeforeClose } from './unsaved-edits';

/**
 * What has just been typed is saved before the window closes. Edits of several files wait for their Save button, so
 * the user is asked about them, and after that about work that still runs.
 */
export function useCloseRequests(): void {
  useSavesBeforeLeaving();
  useEffect(() => desktopApi().onCloseRequested?.(decideClose) ?? askBeforeUnload(), []);
}

async function decideClose(): Promise<void> {
  if (getGridDirtyCount() > 0) {
    answerCloseRequest('defer');
    confirmExitEdit(closeAnew, { onCancel: () => answerCloseRequest('cancel') });
    return;
  }
  if (!(await saveBeforeClose())) {
    answerCloseRequest('defer');
    askToDiscardEdits(closeAnew, () => answerCloseRequest('cancel'));
    return;
  }
  if (!askIfBusy()) answerCloseRequest('quit');
}

/** There is no time limit any more for a request that was deferred. */
function closeAnew(): void {
  answerCloseRequest('cancel');
  desktopApi().quit?.();
}

/** In a browser's tab the browser itself asks. */
function askBeforeUnload(): () => void {
  const ask = (event: BeforeUnloadEvent) => {
    const wouldLose = getGridDirtyCount() > 0 || uploads.get().underWay > 0 || hasFailedEdits();
    if (wouldLose) event.preventDefault();
  };
  window.addEventListener('beforeunload', ask);
  return () => window.removeEventListener('beforeunload', ask);
}

/** A browser's tab can be closed without asking, and a phone ends pages that nobody looks at. */
function useSavesBeforeLeaving(): void {
  useEffect(() => {
    const saveWhenHidden = () => {
      if (document.visibilityState === 'hidden') saveAllEdits();
    };
    document.addEventListener('visibilitychange', saveWhenHidden);
    window.addEventListener('pagehide', sendPendingEditsAndLeave);
    return () => {
      document.removeEventListener('visibilitychange', saveWhenHidden);
      window.removeEventListener('pagehide', sendPendingEditsAndLeave);
    };
  }, []);
}
