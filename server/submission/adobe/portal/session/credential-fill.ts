import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { EMAIL_FIELD, isLoginPage, PASSWORD_FIELD } from '../../../browser/login-page';
import type { DomElement } from '../../../browser/page-dom';
import { logSession } from './session-check';

declare const document: { activeElement: DomElement | null; execCommand(...command: unknown[]): boolean };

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
    const field = text ? await page.$(selector) : null;
    // Asked only now: the field of a page that was left takes nothing any more.
    if (!field || !isAdobeSignInPage(page.url())) return false;
    if (await field.evaluate(fillInPage, text)) logSession(`filled the empty ${label} field`);
    return true;
  } catch (error) {
    logSession(`could not fill the ${label} field: ${errorText(error)}`);
    return false;
  }
}

/** In one step, which the page hears like a paste: the user may begin to type at any moment, here or in the other field. */
function fillInPage(input: unknown, text: string): boolean {
  const field = input as DomElement;
  if (field.value) return false;
  const focused = document.activeElement;
  field.focus();
  // A hidden field gets no focus, and the text would go to the one that has it.
  const isFilled = document.activeElement === field && document.execCommand('insertText', false, text);
  focused?.focus();
  return isFilled;
}
