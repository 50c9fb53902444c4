/* The browser's half of a chunk: find its uploads on the Not submitted page, ready them, and submit them. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { isLoginPage } from '../../../browser/login-page';
import { forManualSubmit, summariseExclusions } from '../../../core/failure-reason-text';
import { change, hasNamesake, holdBack, inState, namesWhere } from '../../portal/batch-files';
import {
  type BatchSubmitResult,
  emptyBatchResult,
  SHUTTER_LOGIN_REQUIRED_ERROR,
} from '../../portal/batch-result';
import { prepareBatch } from '../../portal/leftovers/prepare';
import { log } from '../../portal/log';
import { verifyAndRepairMetadata } from '../../portal/metadata/repair';
import { getVisibleTargets, openNotSubmittedPage } from '../../portal/page/cards';
import { ensurePortalEnglish } from '../../portal/page/language';
import { installNotificationObserver } from '../../portal/page/notifications';
import { notSubmittedUrl } from '../../portal/urls';
import { waitForUploads } from './arrival-wait';
import { ABORTED, batchStartAtPortal, type SubmitOptions, type Uninterrupted } from './submit-options';
import { type ReadyBatch, submitReady } from './submit-ready';

const FIRST_CARD_WAIT_MS = 60_000;
const NOTHING_UPLOADED = 'No file could be uploaded to Shutterstock.';

type Batch = SubmitOptions & { page: Page; uninterrupted: Uninterrupted };

/** Never throws. "Login required" is answered before anything is ticked, submitted or removed. */
export async function shutterstockSubmitByNames(names: string[], batch: Batch): Promise<BatchSubmitResult> {
  const result = emptyBatchResult(names);
  try {
    batch.signal.throwIfAborted();
    if (names.length === 0) return { ...result, success: true, error: NOTHING_UPLOADED };
    await openUploads(batch);
    const ready = await makeReady(batch, result);
    if (!ready) return result;
    batch.signal.throwIfAborted();
    if (batch.dryRun) leaveToUser(ready, result);
    else await submitReady(ready, result);
    if (batch.reachedNames.length + result.imagesSubmitted === 0) result.error ??= NOTHING_UPLOADED;
  } catch (error) {
    result.error = batch.signal.aborted ? ABORTED : errorText(error);
    result.imagesSubmitted = inState(result.files, 'submitted').length;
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
  const message = `No images appeared on Shutterstock portal after ${seconds}s polling. Images may still be processing on Shutterstock's side, or were refused there for their format or size.`;
  onStep('wait-cards', message);
  log(message);
  throw new Error(message);
}

/** Nothing when the batch ends here. */
async function makeReady(batch: Batch, result: BatchSubmitResult): Promise<ReadyBatch | null> {
  const { page, onStep } = batch;
  const { files } = result;
  const prepared = await prepareBatch({ ...batch, files });
  if (prepared.kind === 'aborted') throw new Error(ABORTED);
  if (prepared.kind === 'all-over-limit') {
    result.error = 'All files have >50 keywords after trim attempt';
    return null;
  }

  const csvRowMap = await batch.readLatestRows();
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
        ownRecordIds: prepared.ownRecordIds,
        csvRows: csvRowMap,
        toldRows: batch.hasCsvArrived ? batch.csvRowMap : undefined,
        log,
        onStep: (message) => onStep('fill-categories', message),
      })
    : { repaired: [], excluded: [] };
  if (repaired.length > 0) log(`metadata repaired for ${repaired.length} file(s) before submitting`);
  holdBack(files, sameName, { kind: 'same-name-on-portal' });
  for (const name of sameName) log(`held back: ${name} — another card on Shutterstock has this name`);
  if (excluded.length > 0) {
    const left = excluded.filter(({ isForUser }) => isForUser);
    if (!batch.dryRun) batch.beforeUserActs(left, batchStartAtPortal({ ...batch, ...prepared }));
    for (const { name, reason, isForUser } of excluded) {
      change(files, name, { reason: { kind: 'metadata-excluded', detail: reason }, isForUser });
      log(`excluded from submit: ${name} — ${reason}`);
    }
    const line = summariseExclusions(excluded);
    result.refusalReason = batch.dryRun ? forManualSubmit(line) : line;
    onStep('submit', result.refusalReason);
  }

  const ready = visible.filter((name) => !files.get(name)?.reason);
  return { ...batch, ...prepared, csvRowMap, files, visible, ready };
}

function leaveToUser(batch: ReadyBatch, result: BatchSubmitResult): void {
  const { files, visible, ready } = batch;
  const dropped = namesWhere(files, ({ reason }) => reason?.kind === 'over-keyword-cap');
  const notReady = dropped.length > 0 ? ` Not ready — over 50 keywords: ${dropped.join(', ')}.` : '';
  batch.onStep(
    'submit',
    `DRY RUN: ${ready.length} ready of ${files.size} uploaded.${notReady} Submit button not clicked — submit the ready files on the portal yourself.`,
  );
  for (const [name, file] of files) {
    // A card on the page is parked there, also when the list could not be read.
    if ((file.wasSeen || visible.includes(name)) && !hasNamesake(file)) file.state = 'parked';
  }
  result.success = true;
  result.imagesSubmitted = result.imagesFound;
  result.dryRunReady = ready.length;
}
