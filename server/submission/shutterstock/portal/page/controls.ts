/* The buttons that act on the ticked cards. */
import type { ElementHandle, Page } from 'puppeteer-core';
import { sleep } from '../../../../lib/waits';
import type { DomDocument, DomElement } from '../../../browser/page-dom';
import { jsClick } from '../../../browser/page-steps';
import { log } from '../log';
import { DELETE_SEL, SEL, SUBMIT_BY_ATTRIBUTE, SUBMIT_KEYWORDS } from '../selectors';
import { untickCards } from './cards';

const SUBMIT_SEARCH_PASSES = 3;
const SUBMIT_SEARCH_PAUSE_MS = 3000;
const BEFORE_DELETE_CLICK_MS = 2000;
const AFTER_DELETE_MS = 3000;
const MAX_DUMPED_BUTTONS = 20;

/** The page carries banners that are merely hidden, and their buttons have words like "Confirm" too. */
const SHOWN = { visibilityProperty: true, opacityProperty: true };

declare const document: DomDocument;
declare const window: {
  __cvoBeforeSubmit?: Map<DomElement, { text: string; isShown: boolean }>;
  __cvoAnswered?: DomElement;
};

/** Unticks the cards of `others` first. */
export async function findSubmitButton(
  page: Page,
  others: readonly string[] = [],
): Promise<ElementHandle | null> {
  for (let pass = 1; pass <= SUBMIT_SEARCH_PASSES; pass++) {
    if (pass > 1) {
      log(`Retrying submit button search (attempt ${pass})...`);
      await sleep(SUBMIT_SEARCH_PAUSE_MS);
    }
    await untickCards(page, others);
    const found = await page.evaluateHandle(
      findSubmitInPage,
      SHOWN,
      SEL,
      SUBMIT_KEYWORDS,
      SUBMIT_BY_ATTRIBUTE,
      pass === SUBMIT_SEARCH_PASSES,
    );
    const button = found.asElement();
    if (button) return button as ElementHandle;
  }
  return null;
}

/** By the element's own click, since a pop-up may cover it. */
export async function clickSubmit(page: Page, button: ElementHandle): Promise<void> {
  await page.evaluate(
    (found, shown) => {
      const buttons = [...document.querySelectorAll('button')];
      window.__cvoBeforeSubmit = new Map(
        buttons.map((one) => [one, { text: one.textContent, isShown: one.checkVisibility(shown) }]),
      );
      (found as unknown as DomElement).click();
    },
    button,
    SHOWN,
  );
}

/**
 * The portal does not always ask. Only what the click on Submit has brought up can be its question, be it in new words
 * on a button that was there. May be called again: a question that came late is answered then, and none twice. Until it
 * comes, the cards of `others` can be ticked.
 */
export async function handleConfirmDialog(page: Page, others: readonly string[] = []): Promise<void> {
  await untickCards(page, others);
  const confirmed = await page.evaluate((shown) => {
    const cameUp = [...document.querySelectorAll('button')].filter((one) => {
      if (one.disabled || one === window.__cvoAnswered) return false;
      const before = window.__cvoBeforeSubmit?.get(one);
      const hasNewWords = before && before.text !== one.textContent;
      return hasNewWords || (!before?.isShown && one.checkVisibility(shown));
    });
    // A notice may come up, too, and "OK" only closes it.
    const [button] = ['Confirm', 'Yes', 'OK'].flatMap((word) =>
      cameUp.filter(({ textContent }) => textContent.includes(word)),
    );
    const text = button?.textContent?.trim();
    window.__cvoAnswered = button;
    button?.click();
    return text;
  }, SHOWN);
  if (confirmed) log(`Confirmed: "${confirmed}"`);
}

/** Deletes the ticked cards but for `others`. False when a control is missing; the ticks are then still there. */
export async function pressDelete(page: Page, others: readonly string[]): Promise<boolean> {
  for (const control of [DELETE_SEL.deleteButton, DELETE_SEL.confirmDeleteButton]) {
    await sleep(BEFORE_DELETE_CLICK_MS);
    await untickCards(page, others);
    if (!(await jsClick(page, control))) return false;
  }
  await sleep(AFTER_DELETE_MS);
  return true;
}

export async function debugDumpButtons(page: Page): Promise<void> {
  const buttons = await page.evaluate(
    (selector) =>
      [...document.querySelectorAll(selector)].map((button) => {
        const text = (button.textContent ?? '').trim().slice(0, 80);
        const classes = (button.getAttribute('class') ?? '').slice(0, 60);
        const testId = button.getAttribute('data-testid') ?? '';
        return `<${button.tagName}> text='${text}' class='${classes}' testid='${testId}'`;
      }),
    SEL.allButtons,
  );
  log(`DEBUG: ${buttons.length} buttons on page:`);
  for (const [index, line] of buttons.slice(0, MAX_DUMPED_BUTTONS).entries()) log(`  [${index}] ${line}`);
}

function findSubmitInPage(
  shown: object,
  sel: typeof SEL,
  words: string[],
  byAttribute: string[],
  isLastLook: boolean,
): DomElement | null {
  const find = (selector: string) =>
    [...document.querySelectorAll(selector)].filter((button) => button.checkVisibility(shown));
  const contained = find(sel.muiContained);
  const saysSubmit = ({ textContent }: DomElement) =>
    words.some((word) => textContent?.toLowerCase().includes(word));
  const named =
    contained.find(saysSubmit) ??
    // Chrome may call it hidden although the user sees it.
    [...document.querySelectorAll(sel.muiContained)].find((one) => /submit/i.test(one.textContent)) ??
    find(sel.allButtons).find(saysSubmit) ??
    byAttribute.flatMap(find)[0];
  // It may take the page some seconds to show it, or to let it be pressed.
  if (named) return isLastLook || (!named.disabled && named.checkVisibility(shown)) ? named : null;

  const saysOther = (button: DomElement) =>
    [button.getAttribute('data-testid'), button.getAttribute('aria-label'), button.textContent].some((text) =>
      /delete|remove|discard|trash|archive|cancel/i.test(text ?? ''),
    );
  return contained.find((button) => !button.disabled && !saysOther(button)) ?? null;
}
