/* Only the portal's answer to a request says that we are signed in. An address only ever says that we are not. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { debugLog } from '../../../../lib/logger/debug-log';
import { sleep } from '../../../../lib/waits';
import { readLiveCookies, type SavedCookie, writeSavedCookies } from '../../../browser/cookies';
import { addressForLog, isLoginPage, isSignedOutAnswer } from '../../../browser/login-page';
import { PORTAL_URLS } from '../urls';
import { type AdobeListResponse, buildAdobeListUrl, fetchAdobeJsonPages, readListBody } from './list-pages';

export interface AdobeSessionCheck {
  verdict: 'signed-in' | 'signed-out' | 'unconfirmed' | 'not-loaded' | 'elsewhere';
  /** For the log only. */
  detail: string;
  /** The browser's cookies at the moment of the confirming answer. */
  jar?: SavedCookie[];
}

const RETRY_DELAY_MS = 1000;

const BY_ADDRESS = {
  'sign-in': { verdict: 'signed-out', detail: 'sign-in address' },
  'not-loaded': { verdict: 'not-loaded', detail: 'nothing loaded' },
  elsewhere: { verdict: 'elsewhere', detail: 'off the portal' },
} as const;

export const logSession = (line: string) => debugLog('adobe-session', line);

/** Asks at most twice. */
export async function checkAdobeSession(page: Page, origin: string): Promise<AdobeSessionCheck> {
  const check = await ask(page, origin);
  logSession(
    `session check: ${check.verdict} (${check.detail}) at ${addressForLog(page.url()) || '<empty address>'}`,
  );
  return check;
}

export function classifyAddress(address: string, origin: string): 'portal' | keyof typeof BY_ADDRESS {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  // The sign-in sends its users back with parts of its own address behind the portal's.
  if (isLoginPage(url?.origin === origin ? url.pathname : address)) return 'sign-in';
  if (!url || !/^https?:$/.test(url.protocol)) return 'not-loaded';
  return url.origin === origin ? 'portal' : 'elsewhere';
}

export function isAtSignIn(page: Page): boolean {
  return classifyAddress(page.url(), PORTAL_URLS.portal) === 'sign-in';
}

function classifyAdobeSessionProbe(
  answer: AdobeListResponse,
): 'retry' | 'signed-out' | 'unconfirmed' | 'signed-in' {
  const { status, text } = answer;
  if (status === 0) return 'retry';
  if (isSignedOutAnswer(answer)) return 'signed-out';
  const body = status === 200 ? readListBody(text) : undefined;
  return body?.content && body.contentMeta ? 'signed-in' : 'unconfirmed';
}

/** Never throws. */
export async function writeAdobeCookieJar(profile: string, jar: readonly SavedCookie[]): Promise<void> {
  try {
    await writeSavedCookies(profile, jar);
    logSession(`Saved ${jar.length} cookies from the confirming request to ${profile}`);
  } catch (error) {
    logSession(`Failed to write the cookie jar: ${errorText(error)}`);
  }
}

async function ask(page: Page, origin: string, first?: 'not sent' | 'rejected'): Promise<AdobeSessionCheck> {
  const place = classifyAddress(page.url(), origin);
  if (place !== 'portal') return BY_ADDRESS[place];
  const repeat = async (failure: 'not sent' | 'rejected', why: string) => {
    logSession(`session check: request ${failure} (${why}) — repeating once`);
    await sleep(RETRY_DELAY_MS);
    return ask(page, origin, failure);
  };

  const { pathname, search } = new URL(buildAdobeListUrl('approved', 1));
  let answer: AdobeListResponse | undefined;
  try {
    [answer] = await fetchAdobeJsonPages(page, [origin + pathname + search]);
  } catch (error) {
    // As happens while the page navigates.
    if (!first) return repeat('not sent', errorText(error));
    return { verdict: 'unconfirmed', detail: `request not sent twice: ${errorText(error)}` };
  }
  if (!answer) return { verdict: 'unconfirmed', detail: 'no answer' };

  const verdict = classifyAdobeSessionProbe(answer);
  if (verdict === 'retry') {
    if (!first) return repeat('rejected', 'status 0');
    return first === 'rejected'
      ? { verdict: 'signed-out', detail: 'request rejected twice (status 0)' }
      : { verdict: 'unconfirmed', detail: 'request rejected (status 0) after a failed send' };
  }
  const detail = `HTTP ${answer.status}${answer.redirected ? ` redirected to ${addressForLog(answer.finalUrl)}` : ''}`;
  if (verdict === 'signed-out') return { verdict, detail };
  if (verdict === 'unconfirmed') return { verdict, detail: `unreadable answer: ${detail}` };
  const jar = await readLiveCookies(page).catch((error: unknown) => {
    logSession(`could not read the cookie jar: ${errorText(error)}`);
    return undefined;
  });
  return { verdict, detail, jar };
}
