/* The small steps that every page of the portal needs. */
import type { Page } from 'puppeteer-core';
import { loadDocument, NoAnswerError } from '../../../browser/document-load';
import type { DomParent } from '../../../browser/page-dom';
import { pressHandle, waitUntil } from '../../../browser/page-steps';
import { CARD_MARKERS, CARD_SEL } from '../selectors';
import { batchIdIn, batchUrl, isSignedInAddress } from '../urls';

declare const document: DomParent;

const RELOAD_MS = 30_000;
/** Right after a load a card may still show another mark. */
export const MARKS_SETTLE_MS = 5000;
const UNMARKED_CARD_SEL = `${CARD_SEL}:not(:has(${Object.values(CARD_MARKERS).join(', ')}))`;

/** The page of a batch. The user may turn its window to another one, whose files are theirs. */
export interface BatchPage {
  readonly page: Page;
  readonly batchId: string;
  /** To which Getty led when the run made it. Any other is found by its number. */
  readonly address?: string;
}

/** One that a run has made, for files of these names. */
export interface RunBatch extends BatchPage {
  readonly fileNames: readonly string[];
  /** Those that were not lost before their upload. */
  readonly entries: readonly { file: string }[];
}

export function isAtBatch({ page, batchId }: BatchPage): boolean {
  return batchIdIn(page.url()) === batchId;
}

export function addressOf({ batchId, address }: BatchPage): string {
  return address ?? batchUrl(batchId);
}

/**
 * False when it failed or took too long; the next step reads what the page holds by then. Fails when the portal has
 * not answered `tries` times: that would be the page from before.
 */
export async function reload(
  batch: BatchPage,
  waitUntil: 'domcontentloaded' | 'networkidle2',
  tries = 2,
): Promise<boolean> {
  const { page } = batch;
  const address = addressOf(batch);
  const wait = { waitUntil, timeout: RELOAD_MS };
  try {
    return (await loadDocument(page, address, (limits) => page.goto(address, limits), wait)) === 'loaded';
  } catch (error) {
    if (!(error instanceof NoAnswerError)) return false;
    if (tries > 1) return reload(batch, waitUntil, tries - 1);
    throw error;
  }
}

/** Getty draws the cards after its page has come, and their marks later still. Gives what `reload` gives. */
export async function reloadCards(batch: BatchPage, signal?: AbortSignal, tries?: number): Promise<boolean> {
  const isLoaded = await reload(batch, 'networkidle2', tries);
  const { page } = batch;
  const wait = { timeout: 15_000, label: 'wait-for-marked-cards', signal };
  const areMarked = async () =>
    (await countMatches(page, CARD_SEL)) > 0 && (await countMatches(page, UNMARKED_CARD_SEL)) === 0;
  if (!page.isClosed() && isSignedInAddress(page.url())) await waitUntil(areMarked, wait);
  return isLoaded;
}

export function countMatches(page: Page, selector: string): Promise<number> {
  return page.evaluate((wanted) => [...document.querySelectorAll(wanted)].length, selector);
}

export function appears(
  page: Page,
  selector: string,
  settings: { timeout: number; label: string; interval?: number; signal?: AbortSignal },
): Promise<boolean> {
  return waitUntil(async () => (await countMatches(page, selector)) > 0, settings);
}

export async function press(page: Page, selector: string): Promise<void> {
  const button = await page.$(selector);
  if (!button) throw new Error(`No element for ${selector}`);
  await pressHandle(button);
}

/** Clicks one of the two known pop-ups away, and says which. */
export function dismissPopup(page: Page): Promise<'onesignal' | 'agreement' | null> {
  return page.evaluate(() => {
    const prompt = document.querySelector('#onesignal-slidedown-cancel-button');
    const agree = [...document.querySelectorAll('.MuiDialog-paper button')].find(
      (button) => button.textContent.trim() === 'Agree and Continue',
    );
    (prompt ?? agree)?.click();
    if (prompt) return 'onesignal' as const;
    return agree ? ('agreement' as const) : null;
  });
}

export async function dismissPopups(page: Page): Promise<void> {
  if ((await dismissPopup(page)) === 'onesignal') await dismissPopup(page);
}
