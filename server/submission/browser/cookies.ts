/* Chrome forgets cookies without expiry when it closes, and sign-ins are often of that kind. So we keep them all. */
import { readFileSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { CDPSession, Page, Protocol } from 'puppeteer-core';
import { draftIn } from '../../lib/drafts';
import { errorText } from '../../lib/error-text';
import { untilReleased } from '../../lib/rename-with-release';
import { logBrowser } from './log';
import { resolveProfileDir } from './profiles';

const COOKIES_FILE = 'cookies.json';

export type SavedCookie = Protocol.Network.Cookie;

/** Writes down every cookie of the browser, and gives their number: 0 when that fails. */
export async function saveCookies(page: Page, profile: string): Promise<number> {
  try {
    const cookies = await readLiveCookies(page);
    await writeSavedCookies(profile, cookies);
    logBrowser(`Saved ${cookies.length} cookies to ${cookiesPath(profile)}`);
    return cookies.length;
  } catch (error) {
    logBrowser(`Failed to save cookies: ${errorText(error)}`);
    return 0;
  }
}

/** Hands the saved cookies to the browser, before its first navigation. Gives how many it took; never fails. */
export async function restoreCookies(page: Page, profile: string): Promise<number> {
  try {
    const cookies = readSavedCookies(profile);
    if (cookies.length === 0) return 0;
    const taken = await setLiveCookies(page, cookies);
    const refused = taken < cookies.length ? ` (${cookies.length - taken} refused)` : '';
    logBrowser(`Restored ${taken} cookies from ${cookiesPath(profile)}${refused}`);
    return taken;
  } catch (error) {
    logBrowser(`Failed to restore cookies: ${errorText(error)}`);
    return 0;
  }
}

/** The Cookie header for a request that is made outside Chrome; empty when there is none. Needs no lock. */
export function loadCookieString(profile: string, domainFragment: string): string {
  try {
    return readSavedCookies(profile)
      .filter(({ domain }) => domain.includes(domainFragment))
      .map(({ name, value }) => `${name}=${value}`)
      .join('; ');
  } catch (error) {
    logBrowser(`Failed to read cookies: ${errorText(error)}`);
    return '';
  }
}

/** None when nothing was saved yet. Throws for a damaged file. */
export function readSavedCookies(profile: string): SavedCookie[] {
  try {
    const saved: unknown = JSON.parse(readFileSync(cookiesPath(profile), 'utf8'));
    return Array.isArray(saved) ? saved : [];
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    // The parser's own message quotes the text around the fault, which may be a cookie's value.
    throw error instanceof SyntaxError ? new Error(`${COOKIES_FILE} is not valid JSON`) : error;
  }
}

/** Replaces the file at once, for those who read without the lock. Only the user may read it. */
export async function writeSavedCookies(profile: string, cookies: readonly SavedCookie[]): Promise<void> {
  const draft = draftIn(resolveProfileDir(profile));
  try {
    await writeFile(draft, JSON.stringify(cookies, null, 2), { mode: 0o600 });
    await untilReleased(() => rename(draft, cookiesPath(profile)));
  } catch (error) {
    await rm(draft, { force: true }).catch(() => {});
    throw error;
  }
}

export function readLiveCookies(page: Page): Promise<SavedCookie[]> {
  return withDevTools(page, async (devTools) => (await devTools.send('Network.getAllCookies')).cookies);
}

/**
 * Gives how many the browser took. Not by the `setCookie` of Puppeteer 24: that deletes the live cookies first, and
 * Chrome then refuses the whole list for a single bad one.
 */
export function setLiveCookies(page: Page, saved: readonly SavedCookie[]): Promise<number> {
  return withDevTools(page, async (devTools) => {
    const set = (cookies: readonly SavedCookie[]) =>
      devTools.send('Network.setCookies', { cookies: cookies.map(toSettable) }).then(
        () => cookies.length,
        () => 0,
      );
    let taken = await set(saved);
    if (taken === 0) for (const cookie of saved) taken += await set([cookie]);
    return taken;
  });
}

function toSettable(cookie: SavedCookie): Protocol.Network.CookieParam {
  const { name, value, domain, path, httpOnly, secure, expires, sameSite } = cookie;
  return {
    name,
    value,
    domain,
    path,
    httpOnly,
    secure,
    ...(expires > 0 && { expires }),
    ...(sameSite && { sameSite }),
  };
}

async function withDevTools<Result>(
  page: Page,
  use: (devTools: CDPSession) => Promise<Result>,
): Promise<Result> {
  const devTools = await page.createCDPSession();
  try {
    return await use(devTools);
  } finally {
    await devTools.detach().catch(() => {});
  }
}

function cookiesPath(profile: string): string {
  return join(resolveProfileDir(profile), COOKIES_FILE);
}
