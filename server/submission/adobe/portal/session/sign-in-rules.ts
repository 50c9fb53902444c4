/* Adobe's part of the one sign-in loop. The user signs in by hand; the stored login is typed, and never sent. */
import type { Page } from 'puppeteer-core';
import { debugLog } from '../../../../lib/logger/debug-log';
import { sleep } from '../../../../lib/waits';
import { getSetting } from '../../../../services/storage/settings';
import { addressForLog, EMAIL_FIELD } from '../../../browser/login-page';
import { safeGoto } from '../../../browser/navigation';
import type { PortalSession } from '../../../browser/session';
import type { SignInRules, SignInVerdict } from '../../../browser/sign-in';
import { ADOBE_PAGE_SHELL_SELECTOR, PORTAL_URLS } from '../urls';
import { fillEmptyCredentialFields } from './credential-fill';
import {
  type AdobeSessionCheck,
  checkAdobeSession,
  classifyAddress,
  logSession,
  writeAdobeCookieJar,
} from './session-check';

type AdobeSignInRefusal = 'portalDidNotOpen' | 'missingCredentials';

const DEFAULT_VISIBLE_TIMEOUT_MS = 300_000;
const SETTLE_MS = 3000;
const SILENT_SIGN_IN_READS = 10;
const ADDRESS_REREAD_MS = 1000;
const WAIT_POLL_MS = 1000;
const PROBE_SPACING_MS = 5000;
const UNCONFIRMED_STREAK_LIMIT = 3;

const log = (line: string) => debugLog('adobe-login', line);

/** `onConfirmed` hears of the portal's yes during the wait even when the user closes the window right after it. */
export function adobeSignInRules(
  targetUrl: string = PORTAL_URLS.portal,
  onConfirmed?: () => void,
): SignInRules<AdobeSignInRefusal> {
  const { origin } = new URL(targetUrl);
  return {
    async check({ page, signal }, moment) {
      log(`Navigating to ${targetUrl}`);
      // Without a window the session may still renew itself behind the sign-in form.
      const shown = [ADOBE_PAGE_SHELL_SELECTOR, ...(moment === 'window' ? [EMAIL_FIELD] : [])].join();
      await safeGoto(page, targetUrl, { waitForSelector: shown, timeout: 15_000 });
      await sleep(SETTLE_MS, signal);
      const check = await checkAdobeSession(page, origin);
      if (check.verdict !== 'not-loaded' || moment !== 'first') return verdictOf(check);
      log(`Portal did not open — page stopped at ${addressForLog(page.url())} (${check.detail})`);
      return { outcome: 'refused', reason: 'portalDidNotOpen' };
    },
    unattended: (session) => waitForSilentSignIn(session, origin),
    refuseWindow: () =>
      savedLogin().includes('') ? { outcome: 'refused', reason: 'missingCredentials' } : undefined,
    watch: (session) => watchSignIn(session, origin, onConfirmed),
    pollMs: WAIT_POLL_MS,
    waitMs: DEFAULT_VISIBLE_TIMEOUT_MS,
    carriesCookies: false,
    afterwards: 'stay-visible',
  };
}

function savedLogin(): [email: string, password: string] {
  return [getSetting('adobestock_email') ?? '', getSetting('adobestock_pass') ?? ''];
}

function verdictOf({ verdict, detail }: AdobeSessionCheck): SignInVerdict {
  if (verdict === 'signed-in') log('Signed in — confirmed by Adobe');
  else if (verdict === 'unconfirmed') log(`Session not confirmed (${detail}) — continuing as before`);
  else log(`Sign-in needed (${verdict}: ${detail})`);
  return verdict === 'signed-in' || verdict === 'unconfirmed' ? verdict : 'signed-out';
}

/** The sign-in site often renews a session by itself, and sends the page back. */
async function waitForSilentSignIn(
  { page, mode, signal }: PortalSession,
  origin: string,
): Promise<SignInVerdict> {
  const isAtSignIn = () => classifyAddress(page.url(), origin) === 'sign-in';
  if (mode !== 'headless' || !isAtSignIn()) return 'signed-out';
  for (let read = 0; read < SILENT_SIGN_IN_READS; read++) {
    if ((await sleep(ADDRESS_REREAD_MS, signal)) === 'stopped') break;
    if (isAtSignIn()) continue;
    const check = await checkAdobeSession(page, origin);
    if (check.verdict !== 'not-loaded') return verdictOf(check);
  }
  return 'signed-out';
}

function watchSignIn({ profile }: PortalSession, origin: string, onConfirmed?: () => void) {
  log('Waiting for the user to sign in in the visible window');
  const login = savedLogin();
  let filledAt: string | undefined;
  let probedAt = -Infinity;
  let streak = 0;

  return async (page: Page): Promise<SignInVerdict> => {
    const address = page.url();
    if (classifyAddress(address, origin) !== 'portal') {
      probedAt = -Infinity;
      // The password is asked on a page of its own, whose field is drawn a moment after the address changed.
      if (address !== filledAt && (await fillEmptyCredentialFields(page, ...login))) filledAt = address;
      return 'signed-out';
    }
    if (Date.now() - probedAt < PROBE_SPACING_MS) return 'signed-out';
    probedAt = Date.now();
    const { verdict, jar } = await checkAdobeSession(page, origin);
    if (verdict === 'signed-in') {
      log('Sign-in confirmed by Adobe');
      onConfirmed?.();
      // People close the window as soon as they see the portal.
      if (jar) await writeAdobeCookieJar(profile, jar);
      return verdict;
    }
    streak = verdict === 'unconfirmed' ? streak + 1 : 0;
    if (streak < UNCONFIRMED_STREAK_LIMIT) return 'signed-out';
    logSession(`sign-in wait: ${streak} unreadable answers in a row — ending unconfirmed`);
    return 'unconfirmed';
  };
}
