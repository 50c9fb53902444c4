import { useEffect } from 'react';
import type { CloseDecision } from '../../../common/desktop-bridge';
import { desktopApi } from '../../lib/shell/desktop';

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
 * Nothing runs in the background yet that closing could cut off; only what has just been typed is saved first.
 * The shell waits 5 s for the answer, so a write that hangs keeps no window open.
 */
export function useCloseRequests(): void {
  useEffect(
    () =>
      desktopApi().onCloseRequested?.(async () => {
        await flushPendingSettingWrites();
        answerCloseRequest('quit');
      }),
    [],
  );
}
