/* What others may know of the running batch without depending on its runner. */
import type { ConsentChoice } from '../../../common/ai/batch';
import { debugLog } from '../../lib/logger/debug-log';

export const CONSENT_TIMEOUT_MS = 5 * 60_000;

/** The name under which the batch holds the paths of its files. */
export const BATCH_HOLDER = 'ai';

let activeBatchId: string | null = null;
let pending: { foreignPid: number; answer(choice: ConsentChoice): void; release(): void } | undefined;

/** For the batch runner only. */
export function setActiveBatchId(id: string | null = null): void {
  activeBatchId = id;
}

export function getActiveBatchId(): string | null {
  return activeBatchId;
}

export function isBatchActive(): boolean {
  return activeBatchId !== null;
}

/** Waits to hear whether the foreign Ollama may be ended. Silence means "cancel", and so does a stop. */
export function awaitConsent(foreignPid: number, signal?: AbortSignal): Promise<ConsentChoice> {
  if (!isBatchActive() || signal?.aborted) return Promise.resolve('cancel');
  resolvePendingConsent('cancel');
  return new Promise((answer) => {
    const cancel = () => resolvePendingConsent('cancel');
    const timer = setTimeout(() => {
      debugLog('ai', `[consent] timeout auto-cancel for batch ${activeBatchId}`);
      cancel();
    }, CONSENT_TIMEOUT_MS);
    signal?.addEventListener('abort', cancel);
    const release = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
    };
    pending = { foreignPid, answer, release };
  });
}

/** False when nobody was asking. */
export function resolvePendingConsent(choice: ConsentChoice): boolean {
  if (!isBatchActive() || !pending) return false;
  const { answer } = pending;
  clearPendingConsent();
  answer(choice);
  return true;
}

export function hasPendingConsent(): boolean {
  return pending !== undefined;
}

export function clearPendingConsent(): void {
  pending?.release();
  pending = undefined;
}
