import type { Page } from 'puppeteer-core';
import type { PortalAnswer } from './portal-request';

const LOGIN_KEYWORDS = ['login', 'auth', 'signin', 'ims', 'accounts'];
export const EMAIL_FIELD = 'input[type="email"], input[name="username"], input[name="email"]';
export const PASSWORD_FIELD = 'input[type="password"], input[name="password"]';
const KEY_DELAY_MS = 30;

export function isLoginPage(url: string): boolean {
  const address = url.toLowerCase();
  return LOGIN_KEYWORDS.some((keyword) => address.includes(keyword));
}

/** The signs of a lost session that hold at any portal. What 403 and status 0 mean is the agency's to say. */
export function isSignedOutAnswer({
  status,
  redirected,
  finalUrl,
}: Pick<PortalAnswer, 'status' | 'redirected' | 'finalUrl'>): boolean {
  return status === 401 || (redirected && isLoginPage(finalUrl));
}

/** The query of a sign-in address may hold tokens. */
export function addressForLog(url: string): string {
  return isLoginPage(url) ? url.replace(/[?#].*/s, '') : url;
}

/** Types what is given into the fields that are there, and never sends the form. Whether any was filled. */
export async function autoFillCredentials(
  page: Page,
  email?: string | null,
  password?: string | null,
): Promise<boolean> {
  const filled = [await typeOver(page, EMAIL_FIELD, email), await typeOver(page, PASSWORD_FIELD, password)];
  return filled.includes(true);
}

/** Replaces the text of the first such field, as a person would. False when there is no field or no text. */
async function typeOver(page: Page, selector: string, text?: string | null): Promise<boolean> {
  const field = text ? await page.$(selector) : null;
  if (!text || !field) return false;
  await field.click({ count: 3 });
  await field.type(text, { delay: KEY_DELAY_MS });
  return true;
}
