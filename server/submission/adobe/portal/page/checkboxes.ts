/* On the portal a click on a label toggles nothing, so it is always the input that is clicked. */
import type { Page } from 'puppeteer-core';
import { pollUntil } from '../../../../lib/waits';
import type { DomParent } from '../../../browser/page-dom';
import { log, waitForElement } from './uploads-page';

declare const document: DomParent;

const MAX_WAIT_MS = 10_000;

export async function waitAndEnsureCheckbox(page: Page, selector: string, label: string): Promise<boolean> {
  if (await waitForElement(page, selector, MAX_WAIT_MS)) return ensureCheckbox(page, selector, label);
  log(`${label}: checkbox not found after ${MAX_WAIT_MS} ms`);
  return false;
}

/** Clicks at most once and then only reads: the state may show late, and a second click would undo the first. */
async function ensureCheckbox(page: Page, selector: string, label: string): Promise<boolean> {
  const isFound = await page.evaluate((wanted) => {
    const input = document.querySelector(wanted);
    if (input && !input.checked) input.click();
    return input !== null;
  }, selector);
  if (!isFound) {
    log(`${label}: checkbox not found`);
    return false;
  }
  const holds = () => page.evaluate((wanted) => document.querySelector(wanted)?.checked === true, selector);
  const isSet = (await pollUntil(holds, { everyMs: 200, timeoutMs: 2000 })).outcome === 'done';
  log(isSet ? `${label}: true` : `WARNING: ${label} did not become true after the click`);
  return isSet;
}

/** For a box that is known only by its label's text. Whether it is checked afterwards. */
export function checkByLabel(page: Page, text: string): Promise<boolean> {
  return page.evaluate((wanted) => {
    const label = [...document.querySelectorAll('label')].find((one) => one.textContent.includes(wanted));
    if (!label) return false;
    const boxes = [...document.querySelectorAll('input[type="checkbox"]')];
    const input =
      label.querySelector('input[type="checkbox"]') ?? boxes.find(({ id }) => id && id === label.htmlFor);
    if (input && !input.checked) input.click();
    return input?.checked ?? false;
  }, text);
}
