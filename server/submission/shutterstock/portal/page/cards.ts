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

interface Ticks {
  /** How many of the wanted cards are ticked then: the page may tick a card by itself. */
  ticked: number;
  /** What the other cards showed. */
  others: string[];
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
  return visitCards(page);
}

async function readRenderedCardNames(page: Page): Promise<string[]> {
  return (await readRenderedCards(page)).map(({ name }) => name);
}

/** For each name key what its cards show, in page order. */
export async function readCardNames(page: Page): Promise<Map<string, string[]>> {
  const names = new Map<string, string[]>();
  for (const name of await readRenderedCardNames(page)) {
    const key = shutterstockNameKey(name);
    if (name) names.set(key, [...(names.get(key) ?? []), name]);
  }
  return names;
}

/** Takes the names as the cards show them. */
export async function tickCards(page: Page, shownNames: readonly string[]): Promise<Ticks> {
  const cards = await visitCards(page, shownNames, false);
  const selected = new Set(cards.flatMap((card) => (card.selected ? card.name : [])));
  return {
    ticked: shownNames.filter((name) => selected.has(name)).length,
    others: cards.flatMap(({ name }) => (name && !shownNames.includes(name) ? name : [])),
  };
}

/**
 * What is ticked is submitted or deleted, also what somebody who looks on has ticked. `others` are known from the
 * ticking: the page may name a card in other words once it is ticked, so words that are new may be those of ours.
 */
export async function untickCards(page: Page, others: readonly string[]): Promise<void> {
  await visitCards(page, others, true);
}

/**
 * Clicks the last card of each name that is ticked, or is not, and gives all cards as they are then. In one step, by name:
 * the page may draw its cards anew at any time.
 */
function visitCards(page: Page, names: readonly string[] = [], isTicked = false): Promise<RenderedCard[]> {
  return page.evaluate(
    (sel, wanted, state) => {
      const cards = [...document.querySelectorAll(sel.assetCard)].map((card) => {
        const input = card.querySelector(sel.checkboxInput);
        const label = input?.getAttribute('aria-label') ?? '';
        const caption = card.querySelector(sel.cardCaption)?.textContent?.trim() ?? '';
        return {
          // That of a ticked card may say "Deselect asset".
          name: label.replace(/^\w*select asset\s*/i, '') || caption,
          // Not the card's own `aria-checked`, which may only say that its details are shown.
          selected: input?.checked ?? false,
          box: card.querySelector(sel.assetCheckbox) ?? card.querySelector(sel.muiCheckbox) ?? input,
        };
      });
      for (const name of wanted) {
        const card = cards.findLast((one) => one.name === name && one.selected === state && one.box);
        if (!card) continue;
        card.box?.click();
        card.selected = !state;
      }
      return cards.map(({ name, selected }) => ({ name, selected }));
    },
    SEL,
    names,
    isTicked,
  );
}

/** Takes name keys, never names. Of two cards with one key nobody can tell which is ours, so neither is ticked. */
export async function clickMatchingCheckboxes(
  page: Page,
  keys: ReadonlySet<string>,
  { onSkipped }: { onSkipped?: (keys: string[]) => void } = {},
): Promise<Ticks> {
  const wanted = [...(await readCardNames(page))].filter(([key]) => keys.has(key));
  const skipped = wanted.filter(([, shown]) => shown.length > 1).map(([key]) => key);
  if (skipped.length > 0) onSkipped?.(skipped);
  return tickCards(
    page,
    wanted.flatMap(([, shown]) => (shown.length === 1 ? shown : [])),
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
  const shown = await readCardNames(page);
  return targets.filter((name) => shown.has(shutterstockNameKey(name)));
}
