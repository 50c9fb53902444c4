/*
 * The account's language. The preference wins over the cookie, but every page load copies the cookie into the
 * preference. Nothing here throws.
 */
import type { Page } from 'puppeteer-core';
import { AGENCIES } from '../../../../common/agencies/agencies';
import { errorText } from '../../../lib/error-text';
import { readSavedCookies, writeSavedCookies } from '../../browser/cookies';
import {
  assertAnswered,
  type PortalAnswer,
  type PortalRequest,
  requestFromPage,
  requestFromServer,
} from '../../browser/portal-request';
import { log } from './log';
import { ESP_HOST } from './urls';

export type Preferences = Record<string, unknown>;

/** Sends a request in the user's name. */
export type Channel = (request: PortalRequest) => Promise<PortalAnswer>;

const PREFS_PATH = '/api/account/v1/user_preferences';

const [SITE_DOMAIN] = AGENCIES.getty.cookieDomains;
const REQUEST_MS = 15_000;

/** With any other scope it would lie beside the portal's own cookie instead of replacing it. */
const CULTURE_COOKIE = {
  name: '_culture',
  domain: `.${SITE_DOMAIN}`,
  path: '/',
  secure: true,
  sameSite: 'Lax',
} as const;

export function throughPage(page: Page): Channel {
  return async (request) => assertAnswered(await requestFromPage(page, request));
}

/** For when the browser has gone. */
export function throughSavedCookies(profile: string): Channel {
  return (request) =>
    requestFromServer({ profile, cookieDomain: SITE_DOMAIN }, { ...request, url: ESP_HOST + request.url });
}

/** Empty when unset. */
export function localeOf(preferences: Preferences | undefined): string {
  return typeof preferences?.locale === 'string' ? preferences.locale : '';
}

export function asPreferences(value: unknown): Preferences | undefined {
  return value && typeof value === 'object' && !Array.isArray(value) ? (value as Preferences) : undefined;
}

export async function readPreferences(send: Channel): Promise<Preferences | undefined> {
  try {
    const answer = await send({
      url: PREFS_PATH,
      headers: { accept: 'application/json' },
      timeoutMs: REQUEST_MS,
    });
    return isAccepted(answer) ? asPreferences(JSON.parse(answer.text)) : undefined;
  } catch (error) {
    log(`language: preferences read failed (non-fatal): ${errorText(error)}`);
    return undefined;
  }
}

/** Replaces the whole object. */
export async function writePreferences(send: Channel, preferences: Preferences): Promise<boolean> {
  try {
    const answer = await send({
      url: PREFS_PATH,
      method: 'PUT',
      headers: { 'content-type': 'application/json', accept: 'application/json' },
      // The portal wants it encoded twice.
      body: JSON.stringify({ preferences: JSON.stringify(preferences) }),
      timeoutMs: REQUEST_MS,
    });
    return isAccepted(answer);
  } catch (error) {
    log(`language: preferences write failed (non-fatal): ${errorText(error)}`);
    return false;
  }
}

export async function writeCulture(page: Page, value: string): Promise<boolean> {
  try {
    await page.setCookie({ ...CULTURE_COOKIE, value });
    return true;
  } catch (error) {
    log(`language: _culture write failed (non-fatal): ${errorText(error)}`);
    return false;
  }
}

/** An "en" left among the saved cookies would turn the account English again at the next page load. */
export async function patchPersistedCulture(profile: string, locale: string): Promise<void> {
  try {
    const cookies = readSavedCookies(profile);
    const stale = cookies.filter(({ name, value }) => name === CULTURE_COOKIE.name && value !== locale);
    if (stale.length === 0) return;
    for (const cookie of stale) cookie.value = locale;
    await writeSavedCookies(profile, cookies);
    log(`language: persisted _culture reset to "${locale || 'unset'}"`);
  } catch (error) {
    log(`language: could not patch the persisted cookie store (non-fatal): ${errorText(error)}`);
  }
}

/** Not from the page's `lang`, which can say English over another language. */
export async function readServedGettyLocale(page: Page): Promise<string> {
  return (await readCulture(page)) || localeOf(await readPreferences(throughPage(page))) || 'unknown';
}

async function readCulture(page: Page): Promise<string> {
  try {
    const cookies = String(await page.evaluate('document.cookie'));
    return decodeURIComponent(/(?:^|; )_culture=([^;]*)/.exec(cookies)?.[1] ?? '');
  } catch {
    return '';
  }
}

/** The sign-in page answers 200 too. */
function isAccepted({ status, redirected }: PortalAnswer): boolean {
  return status >= 200 && status < 300 && !redirected;
}
