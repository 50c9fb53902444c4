import type { Page } from 'puppeteer-core';
import { clockTime, localDay } from '../../../../../common/local-time';
import { errorText } from '../../../../lib/error-text';
import { retry, sleep } from '../../../../lib/waits';
import type { DomElement } from '../../../browser/page-dom';
import { waitUntil } from '../../../browser/page-steps';
import type { BatchContentType } from '../../../core/files/batch-grouping';
import { fetchContributions } from '../api/contributions';
import { log } from '../log';
import { BATCH_SEL } from '../selectors';
import { assertNotSignedOut, batchIdIn } from '../urls';
import { findAndClickCreateBatch, navigateToBatches } from './batches-page';
import { type BatchPage, countMatches, dismissPopup, dismissPopups, press } from './steps';

const CONTENT_TYPE_TO_SUBMISSION: Record<BatchContentType, string> = {
  none: 'istock_creative_still',
  editorial: 'istock_editorial_still',
  illustration: 'istock_creative_illustration',
  ai: 'istock_creative_still',
  video: 'istock_creative_video',
};

const OPTION_SEL = '[role="option"]';
const DIALOG_MS = 15_000;
const NAME_ATTEMPTS = 3;

/** Getty admits its contributors to photos, illustrations, clips and editorial work one by one. */
export class TypeNotOfferedError extends Error {
  override name = 'TypeNotOfferedError';
  constructor(type: string) {
    super(`Getty offers this account no batch of the type "${type}". Its support can tell why`);
  }
}

type NewBatch = Omit<BatchPage, 'page'>;

export function toGettySubmissionType(contentType: BatchContentType): string {
  return CONTENT_TYPE_TO_SUBMISSION[contentType];
}

/** Such as "202701030905", by the local clock. */
export function generateBatchName(prefix: string): string {
  const now = new Date();
  return prefix + (localDay(now) + clockTime(now).slice(0, 5)).replace(/\D/g, '');
}

/** Leaves the page on the new batch. Its id is empty when the address holds none. */
export async function createBatch(
  page: Page,
  contentType: BatchContentType,
  batchName: string,
  onStep: (step: 'navigate' | 'submit', message: string) => void,
  signal?: AbortSignal,
): Promise<NewBatch> {
  const type = toGettySubmissionType(contentType);
  const openList = () => {
    onStep('navigate', 'Navigating to batches page');
    return navigateToBatches(page, signal);
  };
  const fillIn = async (attempt: number) => {
    if (attempt > 1) await openList();
    onStep('navigate', 'Opening Create Batch dialog');
    await clickCreateBatch(page, signal);
    onStep('navigate', `Selecting submission type: ${type}`);
    await selectSubmissionType(page, type);
    onStep('navigate', `Setting batch name: ${batchName}`);
    await setBatchName(page, batchName);
  };
  await openList();
  // A page that loads itself anew, as for a new version of the portal, takes the dialog away. No batch is made by then.
  const mayTryAgain = (error: unknown) => {
    log(`The Create Batch dialog was not filled in: ${errorText(error)}`);
    return !signal?.aborted && !page.isClosed();
  };
  const filling = retry(fillIn, { attempts: 2, delayMs: 0, shouldRetry: mayTryAgain });
  // Whatever has failed after a stop says nothing of Getty.
  await filling.finally(() => signal?.throwIfAborted());
  onStep('submit', 'Creating batch');
  return submitCreateBatch(page, signal);
}

async function clickCreateBatch(page: Page, signal?: AbortSignal): Promise<void> {
  await dismissPopups(page);
  log('Clicking Create Batch button...');
  if (!(await findAndClickCreateBatch(page))) throw new Error('Create Batch button not found on page');
  let mayClickAgain = true;
  const isOpen = async () => {
    const popup = await dismissPopup(page);
    if (popup) {
      // The agreement dialog swallows the click that brought it up.
      log(`Dismissed popup: ${popup}`);
      mayClickAgain = true;
      await sleep(500, signal);
      return false;
    }
    if ((await countMatches(page, BATCH_SEL.submissionTypeSelect)) > 0) return true;
    if (!mayClickAgain) return false;
    log('Re-clicking Create Batch after popup dismissal...');
    mayClickAgain = false;
    await findAndClickCreateBatch(page);
    return false;
  };
  const wait = { timeout: DIALOG_MS, interval: 500, label: 'wait-for-create-batch-dialog', signal };
  if (!(await waitUntil(isOpen, wait))) {
    throw new Error('Create Batch dialog did not open (submission type dropdown not found)');
  }
  log('Create Batch dialog opened');
}

async function selectSubmissionType(page: Page, type: string): Promise<void> {
  log(`Selecting submission type: ${type}`);
  await page.waitForSelector(BATCH_SEL.submissionTypeSelect, { timeout: 10_000 });
  await press(page, BATCH_SEL.submissionTypeSelect);
  await page.waitForSelector(OPTION_SEL, { visible: true, timeout: 5000 });
  const option = `${OPTION_SEL}[data-value="${type}"]`;
  if (!(await page.$(option))) throw new TypeNotOfferedError(type);
  await press(page, option);
  await page.waitForSelector(OPTION_SEL, { hidden: true, timeout: 3000 }).catch(() => {});
  log(`Selected: ${type}`);
}

/** A field that is still mounting drops the first keys. A wrong name is no reason to give up. */
async function setBatchName(page: Page, name: string): Promise<void> {
  log(`Setting batch name: ${name}`);
  const field = await page.waitForSelector(BATCH_SEL.batchNameInput, { visible: true, timeout: 10_000 });
  if (!field) throw new Error('Batch name input not found');
  for (let attempt = 1; attempt <= NAME_ATTEMPTS; attempt++) {
    await field.evaluate((input) => (input as unknown as { select(): void }).select());
    await sleep(150);
    await field.type(name, { delay: 50 });
    const value = await field.evaluate((input) => (input as unknown as DomElement).value);
    if (value === name) return log(`Batch name set: "${value}"`);
    log(`Batch name incomplete (got "${value}", want "${name}") — retry ${attempt}/${NAME_ATTEMPTS}`);
  }
  log(`Batch name still incomplete after ${NAME_ATTEMPTS} attempts — proceeding with last value`);
}

async function submitCreateBatch(page: Page, signal?: AbortSignal): Promise<NewBatch> {
  log('Clicking CREATE...');
  await page.waitForSelector(BATCH_SEL.createSubmitBtn, { timeout: 5000 });
  await press(page, BATCH_SEL.createSubmitBtn);
  log('Waiting for batch page to load...');
  // By the address, which cannot be missed as a navigation can; the portal's network never goes quiet.
  const wait = { timeout: 30_000, label: 'wait-for-batch-address', signal };
  const isMade = await waitUntil(() => batchIdIn(page.url()), wait);
  assertNotSignedOut(page.url());
  const upload = page.waitForSelector(BATCH_SEL.fileInput, { timeout: isMade ? 45_000 : 15_000 });
  await upload.catch((error: Error) => {
    if (error.name !== 'TimeoutError') throw error;
    log(`No page of a new batch at ${page.url()}: ${error.message}`);
    throw new Error('Getty did not open a new batch. Run the submission again', { cause: error });
  });
  // With its hash it would not be loaded anew.
  const address = page.url().replace(/#.*/, '');
  const id = batchIdIn(address);
  // A new one is empty. The user may have turned the window to theirs, of which all would be submitted or deleted.
  const there = await fetchContributions(page, id, signal).catch(() => []);
  if (there.length > 0) {
    throw new Error(
      `The window was turned to batch ${id} while Getty made a new one. Run the submission again`,
    );
  }
  log(`Batch created — ID: ${id}, URL: ${address}`);
  return { batchId: id, address };
}
