import { useEffect } from 'react';
import type { CloseDecision } from '../../../common/desktop-bridge';
import { desktopApi } from '../../lib/shell/desktop';
import { getGridDirtyCount } from '../../lib/view/grid-edit-lock';
import { confirmExitEdit } from '../workspace/screen/questions';

/** Hands the shell the answer to its close request; in a remote browser nobody asks. */
export function answerCloseRequest(decision: CloseDecision): void {
  desktopApi().sendCloseDecision?.(decision);
}

type Flush = () => unknown;

const waiting = new Set<Flush>();

/**
 * For fields that write a moment after the last key press: `flush` writes at once what is still waiting, and
 * may answer with a promise. Returns the way out.
 */
export function registerPendingSettingFlush(flush: Flush): () => void {
  waiting.add(flush);
  return () => void waiting.delete(flush);
}

/** Resolves when everything that was typed has reached the server, or has failed to. */
export async function flushPendingSettingWrites(): Promise<void> {
  await Promise.allSettled([...waiting].map(async (flush) => flush()));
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
