/* After the submit: say why files did not go, take their cards away, and note what the batch has proved. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import {
  type BatchFiles,
  change,
  hasNamesake,
  holdBack,
  inState,
  isUnsent,
  namesWhere,
} from '../batch-files';
import type { BatchSubmitResult, OnStep } from '../batch-result';
import { log } from '../log';
import { type CsvRowMap, mediaTypeOf } from '../media';
import { acceptedIdsOf, type KnownRecords } from './accepted';
import { without } from './rules';
import { deleteStuckFiles } from './stuck-cleanup';
import { explainUnsent } from './unsent-explain';

interface OnPortal {
  page: Page;
  isVideo: boolean;
  acceptedIds: ReadonlySet<string>;
  /** Their cards may be older ones, and are never deleted. */
  uncheckedNames: readonly string[];
  /** Those whose upload succeeded. */
  reachedNames: readonly string[];
  onStep?: OnStep;
  signal?: AbortSignal;
}

export interface FinishInput extends OnPortal, KnownRecords {
  verificationFailed: boolean;
  csvRowMap: CsvRowMap;
}

/** Only with Auto Submit on, and after the last word on who was taken and who waits for the quota. */
export async function finishBatch(input: FinishInput, result: BatchSubmitResult): Promise<void> {
  const { files, resolutionIncomplete } = result;
  const neverRendered = namesWhere(files, ({ state, reason }) => state === 'waiting' && !reason);
  holdBack(files, neverRendered, { kind: 'never-rendered' });
  if (neverRendered.length > 0) {
    log(`${neverRendered.length} target(s) never appeared on the portal in time — included in the cleanup`);
  }
  if (input.verificationFailed) {
    log(
      'cleanup proceeding despite a verification pass that could not be performed — the awaiting list decides what was removed',
    );
  }

  if (resolutionIncomplete) {
    log(
      'skipping the unsent-reason lookup — resolution was incomplete, so its own portal read cannot be trusted either',
    );
  } else {
    await explain(input, files);
  }
  await removeLeftovers(input, files);
  if (resolutionIncomplete) {
    // Only a card that was there to be deleted is known not to have gone.
    const removed = namesWhere(files, (file) => isUnsent(file) && file.card === 'removed' && !file.reason);
    holdBack(files, removed, { kind: 'not-submitted' });
  }
  for (const [name, file] of files) {
    if (file.state === 'submitted') file.recordIds = acceptedIdsOf(name, file, input);
  }
}

async function explain(input: FinishInput, files: BatchFiles): Promise<void> {
  const { page, isVideo, csvRowMap: localMetadata, signal } = input;
  const unexplained = namesWhere(files, (file) => isUnsent(file) && !file.reason);
  if (unexplained.length === 0) return;
  try {
    const about = { page, mediaType: mediaTypeOf(isVideo), localMetadata, signal, log };
    for (const [name, reason] of await explainUnsent(unexplained, about)) change(files, name, { reason });
  } catch (error) {
    log(`unsent-reason lookup failed (non-fatal): ${errorText(error)}`);
  }
}

/** Files held for the quota go too: they are uploaded again in a later week. Never throws. */
export async function removeLeftovers(input: OnPortal, files: BatchFiles): Promise<void> {
  const { page, isVideo, onStep, uncheckedNames, reachedNames, signal } = input;
  if (signal?.aborted) return;
  const leftovers = namesWhere(
    files,
    (file, name) =>
      (isUnsent(file) || file.state === 'limited') &&
      !hasNamesake(file) &&
      !file.isForUser &&
      // After a failed upload, a card that comes so late is rather one that the user has made instead.
      (file.wasSeen || reachedNames.includes(name)),
  );
  const remove = without(leftovers, uncheckedNames);
  const unchecked = without(leftovers, remove);
  if (unchecked.length > 0) {
    const line = `Left on the portal, never deleted — the same-name check before upload could not be made: ${unchecked.join(', ')}. Submit or delete them on Shutterstock.`;
    log(line);
    onStep?.('delete-stuck', line);
    for (const name of unchecked) change(files, name, { card: 'left' });
  }
  if (remove.length === 0) return log('nothing to remove from the portal');

  log(`${remove.length} file(s) not submitted — removing them from the portal: [${remove.join(', ')}]`);
  const taken = inState(files, 'submitted').flatMap((name) => files.get(name)?.recordIds ?? []);
  const { removed, leftOnPortal, confirmed } = await deleteStuckFiles(page, remove, isVideo, onStep, {
    acceptedIds: new Set([...input.acceptedIds, ...taken]),
    signal,
  });
  for (const name of removed) change(files, name, { card: 'removed' });
  for (const name of leftOnPortal) change(files, name, { card: 'left' });
  const doubt = confirmed ? '' : ' (removal not confirmed)';
  log(`clean-up: ${removed.length} removed, ${leftOnPortal.length} left on the portal${doubt}`);
}
