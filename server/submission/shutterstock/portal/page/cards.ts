/* The cards of the Not submitted page. A card carries no id: the name it shows is its only tie to a file. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { pollUntil } from '../../../../lib/waits';
import { isLoginPage } from '../../../browser/login-page';
import { navigateAndWait } from '../../../browser/navigation';
import type { DomDocument } from '../../../browser/page-dom';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { listNames } from '../../../core/run-voice';
import { log } from '../log';
import { SEL } from '../selectors';
import { notSubmittedUrl } from '../urls';

export const ANSWERED_WITH_LOGIN = 'the Not submitted page answered with the login page';

const FIRST_GLANCE_MS = 500;
const CARD_WAIT_MS = 15_000;
const UNTICK_LIMIT_MS = 5000;
/** A second click would tick the card again, so the page has some time to show the first. */
const UNTICK_PAUSE_MS = 500;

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

/** Takes the names as the cards show them. Gives how many of them are ticked then: the page may tick a card by itself. */
export async function tickCards(page: Page, shownNames: readonly string[]): Promise<number> {
  const cards = await visitCards(page, shownNames, false);
  const ticked = new Set(cards.flatMap(({ name, selected }) => (selected ? name : [])));
  return shownNames.filter((name) => ticked.has(name)).length;
}

/**
 * What is ticked is submitted or deleted, also what somebody who looks on has ticked. Leaves one card ticked for each
 * name at most, and throws when the page keeps another one ticked.
 */
export async function untickOthers(page: Page, names: readonly string[]): Promise<void> {
  let others: string[] = [];
  const isDone = async () => {
    const meant = new Set(names.map(shutterstockNameKey));
    others = (await readRenderedCards(page)).flatMap(({ name, selected }) =>
      selected && !meant.delete(shutterstockNameKey(name)) ? name : [],
    );
    if (others.length > 0) await visitCards(page, others, true);
    return others.length === 0;
  };
  const { outcome } = await pollUntil(isDone, { everyMs: UNTICK_PAUSE_MS, timeoutMs: UNTICK_LIMIT_MS });
  if (outcome === 'done') return;
  const which = others.length > 0 ? `: ${listNames(others)}` : '';
  throw new Error(`Nothing was pressed, for Shutterstock's page keeps other files selected${which}`);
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
): Promise<number> {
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
