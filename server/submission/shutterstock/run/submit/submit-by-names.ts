/* The browser's half of a chunk: find its uploads on the Not submitted page, ready them, and submit them. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { isLoginPage } from '../../../browser/login-page';
import { forManualSubmit, summariseExclusions } from '../../../core/failure-reason-text';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import {
  type BatchSubmitResult,
  emptyBatchResult,
  SHUTTER_LOGIN_REQUIRED_ERROR,
} from '../../portal/batch-result';
import { recordRemoval } from '../../portal/leftovers/finish';
import { prepareBatch } from '../../portal/leftovers/prepare';
import { dryRunSettlement } from '../../portal/leftovers/rules';
import { log } from '../../portal/log';
import { verifyAndRepairMetadata } from '../../portal/metadata/repair';
import { getVisibleTargets, openNotSubmittedPage } from '../../portal/page/cards';
import { ensurePortalEnglish } from '../../portal/page/language';
import { installNotificationObserver } from '../../portal/page/notifications';
import { notSubmittedUrl } from '../../portal/urls';
import { waitForUploads } from './arrival-wait';
import { ABORTED, type SubmitOptions, type Uninterrupted } from './submit-options';
import { type ReadyBatch, submitReady } from './submit-ready';

const FIRST_CARD_WAIT_MS = 60_000;
const NOTHING_UPLOADED = 'No file could be uploaded to Shutterstock.';

type Batch = SubmitOptions & { page: Page; uninterrupted: Uninterrupted };

/** Never throws. "Login required" is answered before anything is ticked, submitted or removed. */
export async function shutterstockSubmitByNames(names: string[], batch: Batch): Promise<BatchSubmitResult> {
  const result = emptyBatchResult();
  try {
    batch.signal.throwIfAborted();
    await openUploads(batch);
    const ready = await makeReady(names, batch, result);
    if (!ready) return result;
    batch.signal.throwIfAborted();
    if (batch.dryRun) leaveToUser(ready, result);
    else await submitReady(ready, result);
    if (batch.reachedNames.length + result.imagesSubmitted === 0) result.error ??= NOTHING_UPLOADED;
  } catch (error) {
    result.error = batch.signal.aborted ? ABORTED : errorText(error);
  }
  return result;
}

async function openUploads(batch: Batch): Promise<void> {
  const { page, isVideo, onStep, signal } = batch;
  const assertStillIn = () => {
    signal.throwIfAborted();
    if (isLoginPage(page.url())) throw new Error(SHUTTER_LOGIN_REQUIRED_ERROR);
  };

  await installNotificationObserver(page);
  onStep('navigate', `Navigating to ${notSubmittedUrl(isVideo)}…`);
  log(`Navigating to ${notSubmittedUrl(isVideo)}`);
  const isAnyComing = batch.reachedNames.length > 0;
  const cardShowed = await openNotSubmittedPage(page, isVideo, isAnyComing ? FIRST_CARD_WAIT_MS : undefined);
  assertStillIn();
  await ensurePortalEnglish(page, onStep);
  // The batch goes on all the same: a broken transfer may have left a card, and each file needs its reason.
  if (!isAnyComing) return;

  onStep('wait-cards', 'Waiting for asset cards…');
  const hasCards = await waitForUploads(page, cardShowed, batch);
  assertStillIn();
  if (hasCards) return;
  const seconds = Math.round(batch.pollForCards.maxWaitMs / 1000);
  const message = `No images appeared on Shutterstock portal after ${seconds}s polling. Images may still be processing on Shutterstock's side.`;
  onStep('wait-cards', message);
  log(message);
  throw new Error(message);
}

/** Nothing when the batch ends here. */
async function makeReady(
  handed: string[],
  batch: Batch,
  result: BatchSubmitResult,
): Promise<ReadyBatch | null> {
  const { page, onStep } = batch;
  const prepared = await prepareBatch({ ...batch, targets: handed });
  if (prepared.kind === 'aborted') throw new Error(ABORTED);
  result.seenNames = prepared.seen;
  if (prepared.kind === 'all-over-limit') {
    result.error = 'All files have >50 keywords after trim attempt';
    recordRemoval(result, prepared.removal, []);
    return null;
  }

  const { keptOut, ownRecordIds } = prepared;
  const visible = await getVisibleTargets(page, prepared.targets);
  result.imagesFound = visible.length;
  const {
    repaired,
    excluded,
    sameName = [],
  } = visible.length > 0
    ? await verifyAndRepairMetadata({
        ...batch,
        targets: visible,
        ownRecordIds,
        csvRows: batch.csvRowMap,
        log,
        onStep: (message) => onStep('fill-categories', message),
      })
    : { repaired: [], excluded: [] };
  if (repaired.length > 0) log(`metadata repaired for ${repaired.length} file(s) before submitting`);
  for (const name of sameName) {
    keptOut.add(name);
    log(`held back: ${name} — another card on Shutterstock has this name`);
  }
  if (excluded.length > 0) {
    for (const { name, reason } of excluded) log(`excluded from submit: ${name} — ${reason}`);
    const line = summariseExclusions(excluded);
    result.refusalReason = batch.dryRun ? forManualSubmit(line) : line;
    onStep('submit', result.refusalReason);
  }

  const excludedKeys = new Set(excluded.map(({ name }) => shutterstockNameKey(name)));
  const ready = visible.filter((name) => !keptOut.has(name) && !excludedKeys.has(shutterstockNameKey(name)));
  return { ...batch, ...prepared, handed, visible, ready, metadataExcluded: excluded };
}

function leaveToUser(batch: ReadyBatch, result: BatchSubmitResult): void {
  const { handed, visible, ready, seen, keptOut, droppedForKeywords: dropped } = batch;
  const notReady = dropped.length > 0 ? ` Not ready — over 50 keywords: ${dropped.join(', ')}.` : '';
  batch.onStep(
    'submit',
    `DRY RUN: ${ready.length} ready of ${handed.length} uploaded.${notReady} Submit button not clicked — submit the ready files on the portal yourself.`,
  );
  // A card on the page is parked there, also when the list could not be read.
  const { settledNames, sameNameExcluded } = dryRunSettlement(handed, [...seen, ...visible], keptOut);
  result.success = true;
  result.imagesSubmitted = result.imagesFound;
  result.dryRunReady = ready.length;
  result.settledNames = settledNames;
  result.sameNameExcluded = sameNameExcluded;
  if (sameNameExcluded.length === 0) return;
  result.unsentReasons = sameNameExcluded.map((name) => ({ name, kind: 'same-name-on-portal' }));
}
