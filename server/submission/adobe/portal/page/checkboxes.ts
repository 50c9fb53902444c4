/* On the portal a click on a label toggles nothing, so it is always the input that is clicked. */
import type { Page } from 'puppeteer-core';
import { pollUntil } from '../../../../lib/waits';
import type { DomParent } from '../../../browser/page-dom';
import { log, waitForElement } from './uploads-page';

declare const document: DomParent;

export async function waitAndEnsureCheckbox(
  page: Page,
  selector: string,
  label: string,
  desiredState = true,
  maxWaitMs = 10_000,
): Promise<boolean> {
  if (await waitForElement(page, selector, maxWaitMs))
    return ensureCheckbox(page, selector, label, desiredState);
  log(`${label}: checkbox not found after ${maxWaitMs} ms`);
  return false;
}

/** Clicks at most once and then only reads: the state may show late, and a second click would undo the first. */
async function ensureCheckbox(
  page: Page,
  selector: string,
  label: string,
  desiredState = true,
): Promise<boolean> {
  const isFound = await page.evaluate(
    (wanted, state) => {
      const input = document.querySelector(wanted);
      if (input && input.checked !== state) input.click();
      return input !== null;
    },
    selector,
    desiredState,
  );
  if (!isFound) {
    log(`${label}: checkbox not found`);
    return false;
  }
  const holds = () =>
    page.evaluate(
      (wanted, state) => document.querySelector(wanted)?.checked === state,
      selector,
      desiredState,
    );
  const isSet = (await pollUntil(holds, { everyMs: 200, timeoutMs: 2000 })).outcome === 'done';
  log(
    isSet ? `${label}: ${desiredState}` : `WARNING: ${label} did not become ${desiredState} after the click`,
  );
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
