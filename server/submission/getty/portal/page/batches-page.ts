/* The list of batches, and its Create Batch button. */
import type { ElementHandle, Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { safeGoto } from '../../../browser/navigation';
import type { DomElement, DomParent } from '../../../browser/page-dom';
import { jsClickHandle, waitUntil } from '../../../browser/page-steps';
import { log } from '../log';
import { readServedGettyLocale } from '../preferences';
import { BATCHES_READY_SEL, CREATE_BATCH_SEL, CREATE_BATCH_TEXT } from '../selectors';
import { assertNotSignedOut, PORTAL_URLS } from '../urls';

const NAVIGATE_ATTEMPTS = 2;
const CREATE_BATCH_WAIT_MS = 30_000;

declare const document: DomParent;

/** Returns once the Create Batch button is there. */
export async function navigateToBatches(page: Page, signal?: AbortSignal): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    const ofAll = `(attempt ${attempt}/${NAVIGATE_ATTEMPTS})`;
    const isLast = () => attempt === NAVIGATE_ATTEMPTS || page.isClosed();
    log(`Navigating to ${PORTAL_URLS.batches} ${ofAll}`);
    try {
      await safeGoto(page, PORTAL_URLS.batches, { waitForSelector: BATCHES_READY_SEL });
    } catch (error) {
      log(`Navigation failed ${ofAll}: ${errorText(error)}`);
      if (isLast()) throw error;
      continue;
    }
    const wait = { timeout: CREATE_BATCH_WAIT_MS, label: 'wait-for-create-batch-btn', signal };
    if (await waitUntil(() => findCreateBatchPresence(page), wait)) return;
    signal?.throwIfAborted();
    const landing = await logGettyLanding(page, `Create Batch not found ${ofAll}`);
    assertNotSignedOut(page.url());
    if (!isLast()) continue;
    throw new Error(
      `Getty did not show the Create Batch button (${attempt} attempt(s), ${CREATE_BATCH_WAIT_MS / 1000}s each) — browser ended up at ${landing}. Getty may be slow right now, or it may have changed this page.`,
    );
  }
}

/** Null also while the document is being replaced. */
async function findCreateBatchPresence(page: Page): Promise<'data-cy' | 'text' | null> {
  const found = await page.evaluate(presenceInPage, CREATE_BATCH_SEL, CREATE_BATCH_TEXT).catch(() => null);
  if (found === 'text') logFallback();
  return found;
}

/** By the element's own click, since a pop-up may cover it. False when there is none. */
export async function findAndClickCreateBatch(page: Page): Promise<boolean> {
  const handle = await resolveCreateBatchHandle(page);
  if (handle) await jsClickHandle(page, handle);
  return handle !== null;
}

async function resolveCreateBatchHandle(page: Page): Promise<ElementHandle | null> {
  const hooked = await page.$(CREATE_BATCH_SEL).catch(() => null);
  if (hooked) return hooked;
  for (const button of await page.$$('button')) {
    const text = await button
      .evaluate((found) => (found as unknown as DomElement).textContent)
      .catch(() => '');
    if (!text.includes(CREATE_BATCH_TEXT)) continue;
    logFallback();
    return button;
  }
  return null;
}

/** Gives the address and title that it logged. */
async function logGettyLanding(page: Page, reason: string): Promise<string> {
  const landing = `${page.url()} | title="${await page.title().catch(() => 'unknown')}"`;
  log(`${reason} — landed on ${landing} | served locale=${await readServedGettyLocale(page)}`);
  return landing;
}

/** Every time, so that a hook which the portal has dropped shows in the log before anybody reports it. */
function logFallback(): void {
  log(`Create Batch resolved by English text — ${CREATE_BATCH_SEL} missing (Getty may have renamed it)`);
}

function presenceInPage(hook: string, text: string): 'data-cy' | 'text' | null {
  if (document.querySelector(hook)) return 'data-cy';
  const buttons = [...document.querySelectorAll('button')];
  return buttons.some((button) => button.textContent.includes(text)) ? 'text' : null;
}
