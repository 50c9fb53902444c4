import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { EMAIL_FIELD, isLoginPage, KEY_DELAY_MS, PASSWORD_FIELD } from '../../../browser/login-page';
import { logSession } from './session-check';

const ADOBE_HOST = /(^|\.)(adobe|adobelogin)\.com$/;

/** "Continue with Google" leads to a sign-in page as well, which must never see Adobe's password. */
export function isAdobeSignInPage(address: string): boolean {
  if (!isLoginPage(address) || !URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === 'https:' && ADOBE_HOST.test(hostname);
}

/** Never overwrites what the user typed, never sends the form, never throws. Whether the page had such a field. */
export async function fillEmptyCredentialFields(
  page: Page,
  email: string,
  password: string,
): Promise<boolean> {
  const hasEmail = await fillIfEmpty(page, 'email', EMAIL_FIELD, email);
  const hasPassword = await fillIfEmpty(page, 'password', PASSWORD_FIELD, password);
  return hasEmail || hasPassword;
}

async function fillIfEmpty(page: Page, label: string, selector: string, text: string): Promise<boolean> {
  try {
    const field = text && isAdobeSignInPage(page.url()) ? await page.$(selector) : null;
    if (!field) return false;
    if (await field.evaluate((input) => (input as unknown as { value: string }).value)) return true;
    // Keys go to whatever has the focus, and the user may leave the page while we type.
    for (const key of text) {
      if (!isAdobeSignInPage(page.url())) return true;
      await field.type(key, { delay: KEY_DELAY_MS });
    }
    logSession(`filled the empty ${label} field`);
    return true;
  } catch (error) {
    logSession(`could not fill the ${label} field: ${errorText(error)}`);
    return false;
  }
}
