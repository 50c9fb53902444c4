/* The Submit button, and the reading of what it did. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { sleep } from '../../../../lib/waits';
import { NoAnswerError } from '../../../browser/document-load';
import type { DomParent } from '../../../browser/page-dom';
import { waitUntil } from '../../../browser/page-steps';
import { logAs } from '../log';
import { SUBMIT_OK_SEL, SUBMIT_SEL } from '../selectors';
import { batchIdIn, isSignedInAddress, isSignInAddress } from '../urls';
import {
  appears,
  type BatchPage,
  countMatches,
  dismissPopups,
  isAtBatch,
  MARKS_SETTLE_MS,
  press,
  type RunBatch,
  reloadCards,
} from './steps';
import { isInReview, ownAmong, readTiles, type TileInfo } from './tiles';

const MAX_RETRIES = 5;
const RETRY_DELAY_MS = 5000;
const REGISTER_MS = 3000;
/** What the retries wait where each load is quick. The live page is never quiet, and takes 30 s for each. */
const MARKED_MS = REGISTER_MS + (MAX_RETRIES - 1) * RETRY_DELAY_MS;

const log = logAs('getty-submit');

declare const document: DomParent;

export async function hasSubmitButton(page: Page): Promise<boolean> {
  return (await countMatches(page, SUBMIT_SEL)) > 0;
}

/** Whether Submit was clicked; only the read-back tells what went. A stop counts until the click and no longer. */
export async function submitBatch(batch: BatchPage, signal?: AbortSignal): Promise<boolean> {
  const { page } = batch;
  if (!(await appears(page, SUBMIT_SEL, { timeout: 10_000, label: 'wait-for-submit', signal }))) {
    log('[submitBatch] Submit button NOT FOUND (10s) — files uploaded but NOT submitted');
    return false;
  }
  log('[submitBatch] Submit button FOUND');
  // The portal disables it for a moment after each change of the selection.
  const isEnabled = async () => !(await readButton(page, SUBMIT_SEL)).disabled;
  const wait = { timeout: 10_000, interval: 500, label: 'wait-for-submit-enabled', signal };
  const enabled = await waitUntil(isEnabled, wait);
  const { disabled, text } = await readButton(page, SUBMIT_SEL);
  log(`Submit button state: enabled-wait=${enabled}, disabled=${disabled}, text="${text}"`);
  if (!enabled || disabled) {
    log(`[submitBatch] Submit button STILL DISABLED after 10s wait (text=${text}) — NOT submitting`);
    return false;
  }
  await dismissPopups(page);
  if (signal?.aborted || !isAtBatch(batch)) return false;
  await press(page, SUBMIT_SEL);
  log(`[submitBatch] Submit button CLICKED (text=${text})`);
  // The confirmation may have left whatever fails here, so the read-back must follow.
  await confirm(batch).catch((error: unknown) => log(`[submitBatch] Confirming failed: ${errorText(error)}`));
  return true;
}

/** The portal no longer answered. What the page still shows is from before, and proves nothing. */
export class ReadBackCutOff extends Error {
  constructor(
    readonly seen: TileInfo[],
    cause: Error,
  ) {
    super(cause.message, { cause });
  }
}

/**
 * The portal marks the tiles over several seconds, so a count that stands still proves nothing. Ends early on the
 * sign-in page. Fails when no attempt could read the page, or the last one got no answer; `stop` makes that the last.
 */
export async function scrapeAwaitingReviewIds(
  batch: BatchPage | RunBatch,
  expected = 0,
  signal?: AbortSignal,
  stop = signal,
): Promise<TileInfo[]> {
  const { page } = batch;
  let kept: TileInfo[] | undefined;
  const start = Date.now();
  await sleep(REGISTER_MS, signal);
  for (let attempt = 1; attempt <= MAX_RETRIES; attempt++) {
    signal?.throwIfAborted();
    const isLate = Date.now() - start >= MARKED_MS;
    try {
      if (!(await reloadCards(batch, signal, 1)))
        log('Post-submit page reload timed out — continuing anyway');
      if (isSignInAddress(page.url())) break;
      await sleep(MARKS_SETTLE_MS, signal);
      const found = await readReviewTiles(batch);
      log(`Scrape attempt ${attempt}/${MAX_RETRIES}: ${found.length} review tile(s), expected ${expected}`);
      if (!kept || found.length > kept.length) kept = found;
      if (expected === 0 && isLate && isSignedInAddress(page.url())) break;
    } catch (error) {
      log(`Scrape attempt ${attempt}/${MAX_RETRIES} failed: ${errorText(error)}`);
      const isUnanswered = error instanceof NoAnswerError;
      const isHopeless = attempt === MAX_RETRIES || page.isClosed() || (isUnanswered && stop?.aborted);
      if (isHopeless && isUnanswered) throw new ReadBackCutOff(kept ?? [], error);
      if (isHopeless && !kept) throw error;
      if (isHopeless) break;
    }
    if (attempt === MAX_RETRIES || (expected > 0 && (kept?.length ?? 0) >= expected)) break;
    log(`Waiting ${RETRY_DELAY_MS / 1000}s before retry…`);
    await sleep(RETRY_DELAY_MS, signal);
  }
  log(`Found ${kept?.length ?? 0} "Awaiting review" file(s) with IDs`);
  return kept ?? [];
}

/** The address may change while the portal asks. Only at another batch the question is the user's. */
async function confirm({ page, batchId }: BatchPage): Promise<void> {
  const dialog = { timeout: 15_000, label: 'wait-for-confirm-dialog' };
  if (!(await appears(page, SUBMIT_OK_SEL, dialog)) || ![batchId, ''].includes(batchIdIn(page.url()))) {
    return log(
      "[submitBatch] Confirm dialog ('YES, SUBMIT') NOT FOUND within 15s — 'YES, SUBMIT' NOT clicked, submission likely NOT confirmed",
    );
  }
  log(`[submitBatch] Confirm dialog FOUND, button text: "${(await readButton(page, SUBMIT_OK_SEL)).text}"`);
  await press(page, SUBMIT_OK_SEL);
  log("[submitBatch] 'YES, SUBMIT' CLICKED");
  const isGone = async () => (await countMatches(page, SUBMIT_OK_SEL)) === 0;
  const closed = await waitUntil(isGone, { timeout: 15_000, label: 'wait-for-confirm-dialog-close' });
  log(`[submitBatch] Confirm dialog closed: ${closed}`);
  await sleep(REGISTER_MS);
  log('[submitBatch] Post-submit wait complete');
}

async function readReviewTiles(batch: BatchPage | RunBatch): Promise<TileInfo[]> {
  const tiles = await readTiles(batch);
  // What the user has submitted there by hand would end a run's wait for its own files.
  const own = 'fileNames' in batch ? ownAmong(batch, tiles, 'name') : tiles;
  return own
    .filter(isInReview)
    .flatMap(({ name, id }) => (id ? [{ filename: name, id: /\d+/.exec(id.shown)?.[0] ?? id.shown }] : []));
}

/** One that is not there counts as disabled. */
function readButton(page: Page, selector: string): Promise<{ disabled: boolean; text: string }> {
  return page.evaluate((wanted) => {
    const button = document.querySelector(wanted);
    return { disabled: !button || button.disabled, text: button?.textContent.trim() ?? '' };
  }, selector);
}
