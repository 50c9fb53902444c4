/* Spreads a batch over several servers: a worker for each, and a file that fails on one moves on to the next. */
import { basename } from 'node:path';
import type { AiFailureCode } from '../../../common/ai/failures';
import type { AiRecognitionResult } from '../../../common/ai/recognition';
import { errorText } from '../../lib/error-text';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { describeAsRequested, type WantedTexts } from '../../services/status-controller/queue/text-requests';
import { FILE_LEFT_TEXT, failIfLeft, hasLeft } from '../../services/storage/moved-files';
import { BATCH_HOLDER } from '../core/batch-state';
import { AiRecognitionError } from '../core/errors';
import { failureCodeOf, textForLog } from '../providers/classify';
import { recognizeAndSaveOnce } from '../recognition/save';
import { storageLoss } from './recovery/lost-storage';
import { createPatience } from './recovery/patience';
import { createTally, type OnProgress } from './tally';

/** With time-outs, or a slow server would cost every file its whole budget in turn. */
const UNREACHABLE =
  /cannot connect|econnrefused|enotfound|eai_again|fetch failed|socket|network|getaddrinfo|timed out|timeout/i;

/** Gives the count of recognised files. Fails when no server is left, or nothing can be stored any more. */
export async function recognizeBatchConcurrent(
  filePaths: readonly string[],
  onProgress: OnProgress,
  endpoints: readonly string[],
  signal: AbortSignal,
  wanted: WantedTexts,
): Promise<number> {
  const started = Date.now();
  const tally = createTally(filePaths.length, onProgress);
  const healthy = new Set(endpoints);
  const waiting = filePaths.values();
  let lastRefusal: string | undefined;

  /** Asks again while the server only wants a pause. */
  async function ask(filePath: string, endpoint: string): Promise<AiRecognitionResult> {
    const patience = createPatience(signal);
    for (;;) {
      try {
        return await describeAsRequested(filePath, wanted, (texts) =>
          recognizeAndSaveOnce(filePath, { ...texts, signal, endpointOverride: endpoint }),
        );
      } catch (error) {
        const answer = signal.aborted ? undefined : await patience(error);
        if (answer === 'refused') {
          healthy.delete(endpoint);
          lastRefusal = errorText(error);
        }
        if (answer !== 'retry' || signal.aborted) throw error;
      }
      failIfLeft(BATCH_HOLDER, filePath);
    }
  }

  async function recognize(filePath: string, preferred: string): Promise<void> {
    const name = basename(filePath);
    let detail: string | undefined;
    let code: AiFailureCode | undefined;
    tally.tell('processing', filePath);
    for (const endpoint of new Set([preferred, ...endpoints])) {
      // Before each server: the one before may have failed for just that reason.
      if (hasLeft(BATCH_HOLDER, filePath)) return tally.tell('error', filePath, { error: FILE_LEFT_TEXT });
      if (!healthy.has(endpoint)) continue;
      try {
        return tally.complete(filePath, await ask(filePath, endpoint));
      } catch (error) {
        // A silent drive would hold up the stop, and the place of a deleted photo may be empty.
        const isOver = signal.aborted || hasLeft(BATCH_HOLDER, filePath);
        const loss = isOver ? undefined : await storageLoss(error, filePath);
        if (signal.aborted) return;
        if (loss) {
          lastRefusal = loss;
          return healthy.clear();
        }
        detail = errorText(error);
        const isDown = isEndpointDown(error);
        if (isDown) healthy.delete(endpoint);
        const found = failureCodeOf(error, detail);
        // A server that has dropped out says nothing of the photo, unless that one has taken too long.
        if (healthy.has(endpoint) || found === 'timeout') code = found;
        const what = isDown ? `endpoint ${endpoint} down on ${name}` : `${name} failed on ${endpoint}`;
        debugError('ai', `[recognizeBatch] ${what}: ${textForLog(error, detail)}`);
      }
    }
    debugError('ai', `[recognizeBatch] ✗ ${name} — all endpoints failed`);
    tally.tell('error', filePath, { error: `All AI endpoints failed for ${name}`, detail, code });
  }

  async function work(preferred: string): Promise<void> {
    for (const filePath of waiting) {
      if (healthy.size === 0 || signal.aborted) return;
      await recognize(filePath, preferred);
    }
  }

  debugLog(
    'ai',
    `[recognizeBatch] START (concurrent) — ${tally.total} files across ${endpoints.length} endpoints`,
  );
  await Promise.all(endpoints.map(work));
  const outcome = `${tally.completed}/${tally.total} files, ${Date.now() - started}ms total`;
  debugLog('ai', `[recognizeBatch] DONE (concurrent) — ${outcome}`);
  if (healthy.size === 0 && !signal.aborted)
    throw new Error(lastRefusal ?? 'All AI endpoints are unreachable');
  return tally.completed;
}

/** Only a request can tell. The path in a file's failure may hold any of those words, and so may a model's reply. */
function isEndpointDown(error: unknown): boolean {
  const isRequest = error instanceof AiRecognitionError && error.code !== 'parse-failure';
  return isRequest && UNREACHABLE.test(error.message);
}
