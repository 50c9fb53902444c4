import { errorText } from '../../../../lib/error-text';
import type { BatchSubmitResult, Exclusion } from '../../portal/batch-result';
import { finishBatch } from '../../portal/leftovers/finish';
import type { PreparedBatch } from '../../portal/leftovers/prepare';
import { log } from '../../portal/log';
import { mediaTypeOf } from '../../portal/media';
import { makePageRead, resolveSubmitOutcome, type SubmitOutcome } from '../../portal/submit/outcome-fetch';
import { isStoredMediaId } from '../records/chunk-commit';
import { type Attempting, attemptSubmit, doubtSilentRefusals, noFindings } from './attempt';
import { recordTaken, recordUntaken, type Search } from './buckets';
import { fillRemainingQuota } from './fill-search';
import { batchStartAtPortal } from './submit-options';

export type ReadyBatch = Attempting &
  Extract<PreparedBatch, { kind: 'ready' }> & {
    /** Before any was held back. */
    handed: string[];
    /** The targets that have a card on the page. */
    visible: string[];
    ready: string[];
    metadataExcluded: Exclusion[];
  };

/** Submits as many as the portal takes, and clears the rest away. What was taken is in the result even if it throws. */
export async function submitReady(batch: ReadyBatch, result: BatchSubmitResult): Promise<void> {
  const { targets, signal, onStep } = batch;
  const search = await searchQuota(batch);
  const { fill, found } = search;
  result.error = found.error;
  await doubtSilentRefusals(batch, found);

  const outcome = await readOutcome(batch, [...fill.submitted, ...found.unconfirmed]);
  recordTaken(result, outcome.resolved, found);
  const { submittedNames, unconfirmedNames = [], outcomePending, outcomeRejected, outcomeApproved } = result;
  log(
    `outcome: ${outcomePending?.length} pending, ${outcomeRejected?.length} rejected, ${outcomeApproved?.length} approved, ${targets.length - outcome.resolved.size} with no media id`,
  );
  if (submittedNames.length < batch.handed.length) signal.throwIfAborted();

  const unconfirmedFor = (reason: string) => {
    result.error = `Could not confirm what the portal accepted: ${reason}`;
    onStep('submit', result.error);
  };
  if (outcome.kind === 'unavailable' && !signal.aborted) {
    result.resolutionIncomplete = true;
    log(
      `outcome unavailable after ${outcome.reads} read(s) — recording the ${outcome.resolved.size} id(s) already proven, nothing else`,
    );
    unconfirmedFor(outcome.reason);
  } else if (unconfirmedNames.length > 0) {
    unconfirmedFor(
      `no answer for ${unconfirmedNames.length} file(s) — check Shutterstock before sending them again`,
    );
  }
  recordUntaken(result, search, onStep);

  await finishBatch(
    {
      ...batch,
      unanswered: unconfirmedNames,
      excludedForKeywords: found.excludedForKeywords,
      resolved: submittedNames,
      fillSubmitted: fill.submitted,
      attemptedKeys: found.attemptedKeys,
      verificationFailed: found.verificationFailed,
      accepted: {
        captured: found.captured,
        mediaIds: result.fileIdMap ?? new Map(),
        ownRecordIds: batch.ownRecordIds,
        baseline: found.baseline,
        chunkUploadStartedAt: batch.chunkUploadStartedAt,
        serverOffsetMs: batch.serverOffsetMs,
      },
    },
    result,
  );
  result.success = true;
}

/** A failure ends the search, not the batch: the portal keeps what it took before. */
async function searchQuota(batch: ReadyBatch): Promise<Search> {
  const { ready, keptOut, signal } = batch;
  const found = noFindings();
  try {
    const fill = await fillRemainingQuota(ready, (names) => attemptSubmit(batch, found, names), {
      signal,
      log,
    });
    return { fill, found, keptOut, brokeOff: false };
  } catch (error) {
    found.error = errorText(error);
    log(`fill search broke off: ${found.error}`);
    const fill = {
      submitted: [...found.captured.keys()],
      held: ready.filter((name) => !found.captured.has(name)),
      refused: [],
      limitConfirmed: found.limitSeen,
      attempts: found.attemptNo,
    };
    return { fill, found, keptOut, brokeOff: true };
  }
}

function readOutcome(batch: ReadyBatch, acceptedTargets: string[]): Promise<SubmitOutcome> {
  const { page, isVideo, targets, signal } = batch;
  return resolveSubmitOutcome({
    mediaType: mediaTypeOf(isVideo),
    targets,
    acceptedTargets,
    batchStartedAt: batchStartAtPortal(batch),
    read: makePageRead(page),
    isStoredId: isStoredMediaId,
    signal,
    log,
  });
}
