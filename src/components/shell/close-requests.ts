import { useEffect } from 'react';
import type { CloseDecision } from '../../../common/desktop-bridge';
import { desktopApi } from '../../lib/shell/desktop';

/** Hands the shell the answer to its close request; in a remote browser nobody asks. */
export function answerCloseRequest(decision: CloseDecision): void {
  desktopApi().sendCloseDecision?.(decision);
}

/** Nothing runs in the background yet that closing could cut off. Without an answer the shell waits for 5 s. */
export function useCloseRequests(): void {
  useEffect(() => desktopApi().onCloseRequested?.(() => answerCloseRequest('quit')), []);
}
