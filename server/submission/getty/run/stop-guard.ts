import type { PortalSession } from '../../browser/session';

export interface StopGuard {
  /** A stop during this work closes the browser only when it is over. */
  despiteStop<Result>(work: () => Promise<Result>): Promise<Result>;
}

/**
 * A stop closes the browser, so that whatever waits for the page ends at once. Not between Submit and the storing
 * of what went: files that Getty reviews would show as new, and be submitted again.
 */
export function closeOnStop(session: Pick<PortalSession, 'close'>, signal: AbortSignal): StopGuard {
  let isHeldOpen = false;
  const closeIfStopped = () => {
    if (signal.aborted && !isHeldOpen) void session.close();
  };
  signal.addEventListener('abort', closeIfStopped, { once: true });
  closeIfStopped();
  return {
    async despiteStop(work) {
      signal.throwIfAborted();
      isHeldOpen = true;
      try {
        return await work();
      } finally {
        isHeldOpen = false;
        closeIfStopped();
      }
    },
  };
}
