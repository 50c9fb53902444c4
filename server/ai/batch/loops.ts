import { basename } from 'node:path';
import { MAX_CONSECUTIVE_INFRA_FAILURES } from '../../../common/ai/failures';
import { errorText } from '../../lib/error-text';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { pollUntil } from '../../lib/waits';
import { followAtOnce } from '../../services/library/watch/file-changes';
import { isHeld } from '../../services/sources/index-gate';
import { describeAsRequested, type WantedTexts } from '../../services/status-controller/queue/text-requests';
import { FILE_LEFT_TEXT, isPlaceOfDeleted, placeNow } from '../../services/storage/moved-files';
import { BATCH_HOLDER } from '../core/batch-state';
import { textForLog } from '../providers/classify';
import { resolveVisionEndpoints } from '../providers/provider-config';
import { recognizeAndSaveOnce } from '../recognition/save';
import { isSinglePass } from '../recognition/tunables';
import { recognizeBatchConcurrent } from './concurrent-loop';
import { dispatchOllamaRecovery } from './recovery/dispatcher';
import { isThere, storageLoss } from './recovery/lost-storage';
import { createPatience } from './recovery/patience';
import { createTally, type OnProgress } from './tally';

/** Then a photo is passed over. */
const MAX_FAILURES = 4;
/** A folder that goes to another drive takes its time. */
const LONGEST_MOVE_MS = 600_000;

interface Turn {
  filePath: string;
  /** Those of the server while it had this photo. */
  failures: number;
}

/**
 * Recognises and saves the files, and gives the count of those that are done with. A stop is never told as the
 * failure of a file. Fails when nothing can be stored any more. `onProgress` must not fail.
 */
export async function recognizeBatch(
  filePaths: readonly string[],
  onProgress: OnProgress,
  signal: AbortSignal,
  wanted: WantedTexts = {},
): Promise<number> {
  const endpoints = resolveVisionEndpoints();
  return isSinglePass() && endpoints.length > 1
    ? recognizeBatchConcurrent(filePaths, onProgress, endpoints, signal, wanted)
    : recognizeInTurn(filePaths, onProgress, signal, wanted);
}

/** Here a skipped file counts as well. What becomes of a failed one is for the recovery to say. */
async function recognizeInTurn(
  filePaths: readonly string[],
  onProgress: OnProgress,
  signal: AbortSignal,
  wanted: WantedTexts,
): Promise<number> {
  const started = Date.now();
  const total = filePaths.length;
  const tally = createTally(total, onProgress);
  let consecutiveInfraFailures = 0;

  async function attempt(
    turn: Turn,
    nextFile: string | undefined,
    patience: ReturnType<typeof createPatience>,
  ): Promise<'next' | 'retry' | 'later' | 'abort' | 'refused' | 'stopped'> {
    if (signal.aborted) return 'stopped';
    const { filePath } = turn;
    const place = placeNow(BATCH_HOLDER, filePath);
    const fileName = basename(place);
    const begun = Date.now();
    const took = () => `${fileName} (${Date.now() - begun}ms)`;
    note(`processing ${tally.completed + 1}/${total}: ${fileName}`);
    tally.tell('processing', filePath);
    try {
      if (isPlaceOfDeleted(place)) throw new Error(FILE_LEFT_TEXT);
      const next = nextFile && placeNow(BATCH_HOLDER, nextFile);
      const result = await describeAsRequested(place, wanted, (texts) =>
        recognizeAndSaveOnce(place, { ...texts, signal, nextFile: next }),
      );
      consecutiveInfraFailures = 0;
      tally.complete(filePath, result);
      note(`✓ ${took()} — kw=${result.keywords.length}, ${tally.completed}/${total} done`);
      return 'next';
    } catch (err) {
      if (signal.aborted) return 'stopped';
      // It has shared a run that was stopped before.
      if ((err as Error).name === 'AbortError') return 'retry';
      const message = errorText(err);
      debugError('ai', `[recognizeBatch] ✗ ${took()} — ${textForLog(err, message)}`);
      const isMoving = isHeld(place);
      const loss = await storageLoss(err, place);
      // While its folder moves, nothing is stored of a photo. It may stay where it is after all.
      await pollUntil(() => !isHeld(place), { everyMs: 200, timeoutMs: LONGEST_MOVE_MS, signal });
      if (signal.aborted) return 'stopped';
      if (placeNow(BATCH_HOLDER, filePath) !== place || (isMoving && !isHeld(place))) return 'retry';
      if (loss) throw new Error(loss);
      if ((await isThere(place)) === false) {
        // Another program may have renamed its folder.
        await followAtOnce([place], [place]);
        if (placeNow(BATCH_HOLDER, filePath) !== place) return 'retry';
        tally.completed += 1;
        tally.tell('error', filePath, { error: FILE_LEFT_TEXT, code: 'file-left' });
        return 'next';
      }
      const answer = await patience(err);
      // Without a code: the photo is not at fault, and is worth another try later.
      if (answer === 'refused') tally.tell('error', filePath, { error: message });
      if (answer) return answer;
      const failure = { filePath, fileName, message, err };
      const counts = { total, completed: tally.completed, consecutiveInfraFailures };
      const isLastTry = turn.failures + 1 === MAX_FAILURES;
      const outcome = await dispatchOllamaRecovery({ ...failure, ...counts, isLastTry, onProgress, signal });
      tally.completed = outcome.completed;
      consecutiveInfraFailures = outcome.consecutiveInfraFailures;
      if (outcome.action === 'abort') return 'abort';
      if (outcome.action !== 'retry') return 'next';
      turn.failures += 1;
      // Another photo shows whether this one is at fault, or the server.
      return consecutiveInfraFailures > 1 ? 'later' : 'retry';
    }
  }

  note(`START — ${total} files`);
  let verdict: Awaited<ReturnType<typeof attempt>> = 'next';
  const turns: Turn[] = filePaths.map((filePath) => ({ filePath, failures: 0 }));
  for (const [at, turn] of turns.entries()) {
    // Photos that fail by themselves meet at the end, and must not be taken for a dead server there. But where only one
    // more failure was missing, this turn decides.
    const isDecisive = consecutiveInfraFailures === MAX_CONSECUTIVE_INFRA_FAILURES - 1;
    if (turn.failures > 0 && !isDecisive) consecutiveInfraFailures = 0;
    const patience = createPatience(signal, { isOnlyServer: true });
    do verdict = await attempt(turn, turns[at + 1]?.filePath, patience);
    while (verdict === 'retry');
    if (verdict === 'later') turns.push(turn);
    else if (verdict !== 'next') break;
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
