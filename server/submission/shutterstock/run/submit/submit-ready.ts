import { errorText } from '../../../../lib/error-text';
import { change, inState } from '../../portal/batch-files';
import type { BatchSubmitResult } from '../../portal/batch-result';
import { finishBatch } from '../../portal/leftovers/finish';
import type { Prepared } from '../../portal/leftovers/prepare';
import { without } from '../../portal/leftovers/rules';
import { doubtfulLast } from '../../portal/leftovers/unsent-reasons';
import { log } from '../../portal/log';
import { mediaTypeOf } from '../../portal/media';
import { makePageRead, resolveSubmitOutcome, type SubmitOutcome } from '../../portal/submit/outcome-fetch';
import { isStoredMediaId } from '../../review-look';
import { type Attempting, attemptSubmit, doubtSilentRefusals, noFindings } from './attempt';
import { recordUntaken, type Search } from './buckets';
import { fillRemainingQuota } from './fill-search';
import { batchStartAtPortal } from './submit-options';

export interface ReadyBatch extends Attempting, Prepared {
  /** The targets that have a card on the page. */
  visible: string[];
  /** Those of them that nothing holds back. */
  ready: string[];
}

/** Submits as many as the portal takes, and clears the rest away. What was taken is in the result even if it throws. */
export async function submitReady(batch: ReadyBatch, result: BatchSubmitResult): Promise<void> {
  const { files, targets, signal, onStep } = batch;
  const search = await searchQuota(batch);
  const { found } = search;
  result.error = found.error;
  await doubtSilentRefusals(batch);

  const outcome = await readOutcome(batch);
  // One that was taken and rejected at once has used its place, and counts as submitted like any other.
  for (const [name, record] of outcome.resolved) change(files, name, { state: 'submitted', outcome: record });
  const submitted = inState(files, 'submitted');
  const unconfirmed = inState(files, 'unconfirmed');
  result.imagesSubmitted = submitted.length;
  const statuses = [...outcome.resolved.values()].map(({ status }) => status);
  const count = (status: string) => statuses.filter((one) => one === status).length;
  log(
    `outcome: ${count('pending')} pending, ${count('rejected')} rejected, ${count('approved')} approved, ${targets.length - statuses.length} with no media id`,
  );
  if (submitted.length < files.size) signal.throwIfAborted();

  const unconfirmedFor = (reason: string) => {
    result.error = `Shutterstock has not confirmed the submit (${reason}). Files may be in review: do not upload them there yourself, the next run asks Shutterstock first.`;
    onStep('submit', result.error);
  };
  if (outcome.kind === 'unavailable' && !signal.aborted) {
    result.resolutionIncomplete = true;
    log(
      `outcome unavailable after ${outcome.reads} read(s) — recording the ${outcome.resolved.size} id(s) already proven, nothing else`,
    );
    unconfirmedFor(outcome.reason);
  } else if (unconfirmed.length > 0) {
    unconfirmedFor(`no answer for ${unconfirmed.length} file(s)`);
  }
  recordUntaken(result, search, onStep);

  await finishBatch(
    { ...batch, baseline: found.baseline, verificationFailed: found.verificationFailed },
    result,
  );
  result.success = true;
}

/** A failure ends the search, not the batch: the portal keeps what it took before. */
async function searchQuota(batch: ReadyBatch): Promise<Search> {
  const { files, ready, csvRowMap, signal } = batch;
  const found = noFindings();
  try {
    const names = doubtfulLast(ready, csvRowMap);
    const fill = await fillRemainingQuota(names, (some) => attemptSubmit(batch, found, some), {
      signal,
      log,
    });
    return { fill, found, brokeOff: false };
  } catch (error) {
    found.error = errorText(error);
    log(`fill search broke off: ${found.error}`);
    const fill = {
      submitted: inState(files, 'submitted'),
      held: without(ready, inState(files, 'submitted')),
      refused: [],
      limitConfirmed: found.limitSeen,
      attempts: found.attemptNo,
    };
    return { fill, found, brokeOff: true };
  }
}

function readOutcome(batch: ReadyBatch): Promise<SubmitOutcome> {
  const { page, isVideo, files, targets, signal } = batch;
  return resolveSubmitOutcome({
    mediaType: mediaTypeOf(isVideo),
    targets,
    acceptedTargets: inState(files, 'submitted', 'unconfirmed'),
    batchStartedAt: batchStartAtPortal(batch),
    read: makePageRead(page),
    isStoredId: isStoredMediaId,
    signal,
    log,
  });
}
