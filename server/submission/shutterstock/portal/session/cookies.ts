/* Chrome's own profile may hold a newer sign-in than the saved file, so the file is merged in, never laid over it. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import {
  readLiveCookies,
  readSavedCookies,
  type SavedCookie,
  saveCookies,
  setLiveCookies,
} from '../../../browser/cookies';
import { isLoginPage } from '../../../browser/login-page';
import { isDiscarded, PROFILE_DIRS } from '../../../browser/profiles';
import { logSS } from '../log';
import { PORTAL_URLS } from '../urls';

const PROFILE = PROFILE_DIRS.shutterstock;
const SESSION_COOKIE = 'nextc.sid';

/** Judged without a browser, so it cannot know of a sign-in that the portal has revoked. Never throws. */
export function isShutterstockSessionWarm(): boolean {
  const { hostname } = new URL(PORTAL_URLS.portal);
  const isLive = (cookie: Partial<SavedCookie> | null) =>
    cookie?.name === SESSION_COOKIE &&
    typeof cookie.domain === 'string' &&
    cookie.domain.includes(hostname) &&
    typeof cookie.expires === 'number' &&
    cookie.expires > Date.now() / 1000;
  try {
    return !isDiscarded(PROFILE) && readSavedCookies(PROFILE).some(isLive);
  } catch {
    return false;
  }
}

/** Those that the browser lacks, or holds with an earlier expiry, as after a crash. */
export function pickCookiesToRestore(
  saved: readonly SavedCookie[],
  live: readonly SavedCookie[],
  nowSeconds: number,
): SavedCookie[] {
  const held = new Map(live.map((cookie) => [keyOf(cookie), cookie]));
  return saved.filter((cookie) => {
    if (isPersistent(cookie) && cookie.expires <= nowSeconds) return false;
    const twin = held.get(keyOf(cookie));
    return !twin || (isPersistent(cookie) && isPersistent(twin) && cookie.expires > twin.expires);
  });
}

/** Before the first navigation. Gives how many were written; never throws. */
export async function restoreShutterstockCookies(page: Page): Promise<number> {
  try {
    const saved = readSavedCookies(PROFILE);
    if (saved.length === 0) return 0;
    const picked = pickCookiesToRestore(saved, await readLiveCookies(page), Date.now() / 1000);
    if (picked.length === 0) {
      logSS(
        `cookie restore: the browser already holds the ${saved.length} saved cookie(s) or newer — nothing restored`,
      );
      return 0;
    }
    const restored = await setLiveCookies(page, picked);
    logSS(
      `cookie restore: ${restored} of ${saved.length} saved cookie(s) restored (fresher live cookies kept)`,
    );
    return restored;
  } catch (error) {
    logSS(`cookie restore failed (continuing): ${errorText(error)}`);
    return 0;
  }
}

/** The cookies of a signed-out browser must not replace those of the last sign-in. Never throws. */
export async function saveShutterstockCookies(page: Page): Promise<number> {
  if (page.isClosed()) return 0;
  if (!isLoginPage(page.url())) return saveCookies(page, PROFILE);
  logSS('cookie save refused: the page is on a login page');
  return 0;
}

function keyOf({ name, domain, path }: SavedCookie): string {
  return `${name}|${domain}|${path}`;
}

function isPersistent({ session, expires }: SavedCookie): boolean {
  return session !== true && typeof expires === 'number' && expires > 0;
}
