/* The cards of the Not submitted page. A card carries no id: the name it shows is its only tie to a file. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { isLoginPage } from '../../../browser/login-page';
import { navigateAndWait } from '../../../browser/navigation';
import type { DomDocument } from '../../../browser/page-dom';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { log } from '../log';
import { SEL } from '../selectors';
import { notSubmittedUrl } from '../urls';

export const ANSWERED_WITH_LOGIN = 'the Not submitted page answered with the login page';

const FIRST_GLANCE_MS = 500;
const CARD_WAIT_MS = 15_000;

export interface NotSubmittedPageRead {
  complete: boolean;
  names: string[];
  /** Only when not complete. */
  reason?: string;
}

interface RenderedCard {
  /** Empty when it cannot be read. */
  name: string;
  selected: boolean;
}

declare const document: DomDocument;

/** Loads the page anew, which also clears all ticks. Whether a card showed. */
export async function openNotSubmittedPage(
  page: Page,
  isVideo: boolean,
  cardWaitMs?: number,
): Promise<boolean> {
  // In two steps, so that nobody waits for a card on the sign-in form.
  if (await navigateAndWait(page, notSubmittedUrl(isVideo), SEL.assetCard, FIRST_GLANCE_MS)) return true;
  return !isLoginPage(page.url()) && waitForCard(page, cardWaitMs);
}

export function waitForCard(page: Page, timeout = CARD_WAIT_MS): Promise<boolean> {
  return page.waitForSelector(SEL.assetCard, { timeout }).then(
    () => true,
    () => false,
  );
}

/** In page order. */
export function readRenderedCards(page: Page): Promise<RenderedCard[]> {
  return page.evaluate(
    (sel) =>
      [...document.querySelectorAll(sel.assetCard)].map((card) => {
        const label = card.querySelector(sel.checkboxInput)?.getAttribute('aria-label') ?? '';
        const caption = card.querySelector(sel.cardCaption)?.textContent?.trim() ?? '';
        return {
          name: label.replace(/^select asset\s*/i, '') || caption,
          selected: card.getAttribute('aria-checked') === 'true',
        };
      }),
    SEL,
  );
}

async function readRenderedCardNames(page: Page): Promise<string[]> {
  return (await readRenderedCards(page)).map(({ name }) => name);
}

/** For each name key the places of its cards. */
export async function readCardPlaces(page: Page): Promise<Map<string, number[]>> {
  const places = new Map<string, number[]>();
  for (const [index, name] of (await readRenderedCardNames(page)).entries()) {
    const key = shutterstockNameKey(name);
    if (name) places.set(key, [...(places.get(key) ?? []), index]);
  }
  return places;
}

/** A click toggles: a card that was ticked is unticked. Gives the number of clicks. */
export async function clickCardsByIndex(page: Page, indexes: readonly number[]): Promise<number> {
  if (indexes.length === 0) return 0;
  return page.evaluate(
    (sel, wanted) => {
      const cards = [...document.querySelectorAll(sel.assetCard)];
      let clicked = 0;
      for (const index of wanted) {
        const card = cards[index];
        const box =
          card?.querySelector(sel.assetCheckbox) ??
          card?.querySelector(sel.muiCheckbox) ??
          card?.querySelector(sel.checkboxInput);
        box?.click();
        if (box) clicked++;
      }
      return clicked;
    },
    SEL,
    indexes,
  );
}

/** Takes name keys, never names. Of two cards with one key nobody can tell which is ours, so neither is ticked. */
export async function clickMatchingCheckboxes(
  page: Page,
  keys: ReadonlySet<string>,
  { onSkipped }: { onSkipped?: (keys: string[]) => void } = {},
): Promise<number> {
  const wanted = [...(await readCardPlaces(page))].filter(([key]) => keys.has(key));
  const skipped = wanted.filter(([, places]) => places.length > 1).map(([key]) => key);
  if (skipped.length > 0) onSkipped?.(skipped);
  return clickCardsByIndex(
    page,
    wanted.flatMap(([, places]) => (places.length === 1 ? places : [])),
  );
}

/** Every card, whoever uploaded it. */
export async function clickAllCheckboxes(page: Page): Promise<number> {
  const clicked = await page.evaluate((sel) => {
    const own = [...document.querySelectorAll(sel.assetCheckbox)];
    const boxes = own.length > 0 ? own : [...document.querySelectorAll(sel.muiCheckbox)];
    for (const box of boxes) box.click();
    return boxes.length;
  }, SEL);
  log(clicked > 0 ? `Clicked ${clicked} checkboxes (batch)` : 'No checkboxes found on page');
  return clicked;
}

/** Never throws. */
export async function readNotSubmittedPage(page: Page, isVideo: boolean): Promise<NotSubmittedPageRead> {
  try {
    const hasCards = await openNotSubmittedPage(page, isVideo);
    if (isLoginPage(page.url())) return { complete: false, names: [], reason: ANSWERED_WITH_LOGIN };
    return { complete: true, names: hasCards ? await readRenderedCardNames(page) : [] };
  } catch (error) {
    return { complete: false, names: [], reason: errorText(error) };
  }
}

/** On the page as it stands. */
export async function getVisibleTargets(page: Page, targets: readonly string[]): Promise<string[]> {
  const places = await readCardPlaces(page);
  return targets.filter((name) => places.has(shutterstockNameKey(name)));
}
