/* Chrome asks for English already. This is for a profile whose portal cookies still choose another language. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { sleep } from '../../../../lib/waits';
import type { DomDocument } from '../../../browser/page-dom';
import type { OnStep } from '../batch-result';
import { log } from '../log';
import { LANG_SEL } from '../selectors';

const UNKNOWN = 'unknown';
/** The choice moves the page to its address without a language. */
const AFTER_SWITCH_MS = 3000;

declare const document: DomDocument;
declare const MouseEvent: new (type: string, options: { bubbles: boolean }) => unknown;

async function readServedLocale(page: Page): Promise<string> {
  const locale = await page.evaluate((sel) => {
    const input = document.querySelector(sel.trigger)?.closest(sel.root)?.querySelector(sel.nativeInput);
    return input?.value || document.documentElement.getAttribute('lang');
  }, LANG_SEL);
  return locale || UNKNOWN;
}

/** Gives the locale that it found. Never throws, as no decision rests on the page's wording. */
export async function ensurePortalEnglish(page: Page, onStep?: OnStep): Promise<string> {
  let locale: string;
  try {
    locale = await readServedLocale(page);
  } catch (error) {
    log(`locale read failed (non-fatal): ${errorText(error)}`);
    return UNKNOWN;
  }
  if (locale === UNKNOWN) log('portal locale unreadable — continuing');
  else if (locale === 'en' || locale.startsWith('en-')) log(`portal locale: ${locale}`);
  else await switchToEnglish(page, locale, onStep);
  return locale;
}

async function switchToEnglish(page: Page, locale: string, onStep?: OnStep): Promise<void> {
  log(`portal locale anomaly: serving "${locale}" — switching to English via the portal's own selector`);
  onStep?.('navigate', `Portal is in "${locale}" — switching to English…`);
  try {
    if (!(await page.evaluate(chooseEnglishInPage, LANG_SEL))) {
      return log(`language switcher not found — continuing in "${locale}"`);
    }
    await sleep(AFTER_SWITCH_MS);
    log(`portal locale after switch: ${await readServedLocale(page)}`);
  } catch (error) {
    // Most likely the navigation that the choice began.
    log(`language switch: context ended (${errorText(error)}) — continuing`);
    await sleep(AFTER_SWITCH_MS);
  }
}

async function chooseEnglishInPage(sel: typeof LANG_SEL): Promise<boolean> {
  const trigger = document.querySelector(sel.trigger);
  if (!trigger) return false;
  trigger.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  trigger.click();
  await new Promise((resolve) => setTimeout(resolve, 600));
  const english = document.querySelector(sel.englishOption);
  english?.click();
  return english !== null;
}
