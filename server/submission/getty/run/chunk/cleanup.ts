/* Takes from the portal what a chunk left there: the tiles that did not go, and a batch of which nothing went. */
import { errorText } from '../../../../lib/error-text';
import { emitBrowser, emitError } from '../../../core/run-voice';
import { deleteGettyBatch, fetchBatchCounts } from '../../portal/api/batch-list';
import { logAs } from '../../portal/log';
import { deleteNonReviewTiles } from '../../portal/page/delete-tiles';
import { invalidateBatchCache } from '../../readers/batch-page-cache';
import { noteOpenSubmit } from '../../readers/noted-submits';
import { type Chunk, entryNamed, type GettyChunkEntry, pathsOf } from '../run-state';
import { gateCleanupResult, isAbandonedBatch } from './cleanup-rules';
import { clearOwnStatus } from './records';

const log = logAs('getty-cleanup');

export async function runPostSubmitCleanup(
  chunk: Chunk,
  confirmed: readonly GettyChunkEntry[],
  dryRun: boolean,
): Promise<void> {
  const { emit, label, signal } = chunk;
  if (dryRun) return log(`skip: dry run${label}`);
  if (signal.aborted) return log(`skip: aborted — browser is closing${label}`);
  const say = (message: string) => emitBrowser(emit, message + label, 'submit');
  const failed = chunk.entries.filter((entry) => !confirmed.includes(entry));
  if (failed.length > 0)
    emitBrowser(emit, `Deleting ${failed.length} failed image(s) from batch${label}…`, 'submit');

  const result = await deleteNonReviewTiles(chunk, signal);
  const { expected, removed, reason } = result;
  log(`deleteNonReviewTiles: expected=${expected}, removed=${removed}, reason=${reason ?? 'none'}`);
  signal.throwIfAborted();
  // Before a word about the tiles: a deleted batch takes the rest of them along.
  const batchIsGone = !result.hasOthers && (await evaluateAndDeleteBatch(chunk, confirmed.length, say));
  const removedFileIds = result.removedFileIds.map((name) => entryNamed(chunk, name)?.file ?? name);
  const failedNames = failed.map(({ file }) => file);
  const { kind, removedFiles, unremovedFiles } = gateCleanupResult(
    { ...result, removedFileIds },
    failedNames,
  );
  const lost = failed.filter(({ file }) => batchIsGone || removedFiles.includes(file));
  // What is left there the user may submit, and what was sent may show late.
  const open = failed.filter((entry) => !lost.includes(entry) || chunk.clicked.includes(entry));
  noteOpenSubmit(chunk, open, 'getty');
  if (expected === 0) return;
  clearOwnStatus(chunk.batchId, pathsOf(lost));

  if (kind === 'full') say(`Deleted ${removed} failed image(s) from batch`);
  else if (kind === 'partial' && batchIsGone) {
    say(`Deleted ${removed} failed image(s); the remaining ${unremovedFiles.length} went with the batch`);
  } else if (kind === 'partial') {
    say(
      `Warning: partial cleanup — removed ${removed}/${expected} failed image(s); unremoved=[${unremovedFiles.join(', ')}]`,
    );
  } else if (batchIsGone) say('Tile cleanup removed nothing, but the whole batch was deleted');
  else {
    emitError(
      emit,
      'error',
      `Cleanup failed: 0/${expected} failed image(s) removed from ESP${reason ? ` (reason: ${reason})` : ''}. Manual cleanup required on the Getty ESP batch page${label}.`,
    );
  }
}

/** Whether the batch is gone. One that stays is untidy, not wrong. */
async function evaluateAndDeleteBatch(
  { page, batchId, signal }: Chunk,
  confirmedCount: number,
  say: (message: string) => void,
): Promise<boolean> {
  const counts = await fetchBatchCounts(page, batchId, signal);
  const verdict = isAbandonedBatch(counts, confirmedCount);
  if (!verdict.abandoned) {
    const { blockedBy } = verdict;
    log(
      `batch ${batchId} kept — blockedBy=${blockedBy}, confirmed=${confirmedCount}, counts=${JSON.stringify(counts ?? null)}`,
    );
    if (blockedBy === 'counts-absent') say(`Could not verify batch ${batchId} is empty — leaving it on ESP`);
    return false;
  }
  try {
    await deleteGettyBatch(page, batchId, signal);
  } catch (error) {
    say(`Warning: could not delete abandoned batch ${batchId} — ${errorText(error)}`);
    return false;
  }
  invalidateBatchCache();
  say(`Deleted the abandoned batch ${batchId} from ESP`);
  return true;
}
