import { basename } from 'node:path';
import { errorText } from '../../lib/error-text';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { failIfLeft } from '../../services/storage/moved-files';
import { BATCH_HOLDER } from '../core/batch-state';
import { resolveVisionEndpoints } from '../providers/provider-config';
import { recognizeAndSaveOnce } from '../recognition/save';
import { isSinglePass } from '../recognition/tunables';
import { recognizeBatchConcurrent } from './concurrent-loop';
import { dispatchOllamaRecovery } from './recovery/dispatcher';
import { isIndexLost } from './recovery/lost-index';
import { createPatience } from './recovery/patience';
import { createTally, type OnProgress } from './tally';

/**
 * Recognises and saves the files, and gives the count of those that are done with. A stop is never told as the
 * failure of a file. Fails when nothing can be stored any more. `onProgress` must not fail.
 */
export async function recognizeBatch(
  filePaths: readonly string[],
  onProgress: OnProgress,
  signal: AbortSignal,
  keywordsOverride?: string,
): Promise<number> {
  const endpoints = resolveVisionEndpoints();
  return isSinglePass() && endpoints.length > 1
    ? recognizeBatchConcurrent(filePaths, onProgress, endpoints, signal, keywordsOverride)
    : recognizeInTurn(filePaths, onProgress, signal, keywordsOverride);
}

/** Here a skipped file counts as well. What becomes of a failed one is for the recovery to say. */
async function recognizeInTurn(
  filePaths: readonly string[],
  onProgress: OnProgress,
  signal: AbortSignal,
  keywordsOverride?: string,
): Promise<number> {
  const started = Date.now();
  const total = filePaths.length;
  const tally = createTally(total, onProgress);
  let consecutiveInfraFailures = 0;

  async function attempt(
    filePath: string,
    nextFile: string | undefined,
    patience: ReturnType<typeof createPatience>,
  ): Promise<'next' | 'retry' | 'abort' | 'refused' | 'stopped'> {
    if (signal.aborted) return 'stopped';
    const fileName = basename(filePath);
    const begun = Date.now();
    const took = () => `${fileName} (${Date.now() - begun}ms)`;
    note(`processing ${tally.completed + 1}/${total}: ${fileName}`);
    tally.tell('processing', filePath);
    try {
      failIfLeft(BATCH_HOLDER, filePath);
      const result = await recognizeAndSaveOnce(filePath, { keywordsOverride, signal, nextFile });
      consecutiveInfraFailures = 0;
      tally.complete(filePath, result);
      note(`✓ ${took()} — kw=${result.keywords.length}, ${tally.completed}/${total} done`);
      return 'next';
    } catch (err) {
      if (signal.aborted) return 'stopped';
      const message = errorText(err);
      debugError('ai', `[recognizeBatch] ✗ ${took()} — ${message}`);
      if (isIndexLost(err)) throw err;
      const answer = await patience(err);
      // Without a code: the photo is not at fault, and is worth another try later.
      if (answer === 'refused') tally.tell('error', filePath, { error: message });
      if (answer) return answer;
      const failure = { filePath, fileName, message, err };
      const counts = { total, completed: tally.completed, consecutiveInfraFailures };
      const outcome = await dispatchOllamaRecovery({ ...failure, ...counts, onProgress, signal });
      tally.completed = outcome.completed;
      consecutiveInfraFailures = outcome.consecutiveInfraFailures;
      return outcome.action === 'retry' || outcome.action === 'abort' ? outcome.action : 'next';
    }
  }

  note(`START — ${total} files`);
  let verdict: Awaited<ReturnType<typeof attempt>> = 'next';
  for (const [at, filePath] of filePaths.entries()) {
    const patience = createPatience(signal);
    do verdict = await attempt(filePath, filePaths[at + 1], patience);
    while (verdict === 'retry');
    if (verdict !== 'next') break;
  }

  const { completed } = tally;
  const ms = Date.now() - started;
  if (verdict === 'stopped') note(`ABORTED at ${completed}/${total}`);
  note(
    `DONE — ${completed}/${total} files, ${ms}ms total, ${completed && Math.round(ms / completed)}ms avg/file`,
  );
  if (verdict === 'abort') tally.tell('batch_aborted', '', { stopReason: 'consecutive-infra-failures' });
  if (verdict === 'refused') tally.tell('batch_aborted', '', { stopReason: 'refused' });
  return completed;
}

function note(text: string): void {
  debugLog('ai', `[recognizeBatch] ${text}`);
}
