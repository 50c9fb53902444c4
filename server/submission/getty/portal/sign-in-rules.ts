import type { Page } from 'puppeteer-core';
import { sleep } from '../../../lib/waits';
import { safeGoto } from '../../browser/navigation';
import type { DomElement } from '../../browser/page-dom';
import { isOutage, jsClick, waitUntil } from '../../browser/page-steps';
import type { SignInRules, SignInVerdict } from '../../browser/sign-in';
import { log } from './log';
import { APP_BAR_SEL, SIGN_IN_SEL } from './selectors';
import { isSignedInAddress, signInUrl } from './urls';

export interface GettyCredentials {
  username: string;
  password: string;
}

export interface GettySignInOptions extends GettyCredentials {
  /** The path to which the portal takes a signed-in user. */
  returnUrl?: string;
  autoLoginTimeoutMs?: number;
}

const REDIRECT_MS = 2000;
const POLL_MS = 1000;
const KEY_DELAY_MS = 30;
const OUTAGE_RETRY_MS = 60_000;

export function gettySignInRules({
  username,
  password,
  returnUrl,
  autoLoginTimeoutMs = 60_000,
}: GettySignInOptions): SignInRules {
  return {
    async check({ page, signal }, moment) {
      const url = signInUrl(returnUrl);
      log(`Navigating to ${url}`);
      await openUntilKnown(page, url);
      await sleep(REDIRECT_MS, signal);
      const verdict = verdictOf(page);
      // The user has signed in and is not asked again; the next page tells if that was not enough.
      return verdict === 'signed-out' && moment === 'visible-again' ? 'unconfirmed' : verdict;
    },
    async unattended({ page, signal, gone }) {
      signal?.throwIfAborted();
      log('Login page detected — filling credentials');
      if (await fillGettyLogin(page, username, password)) {
        await waitForGettyLogin(page, autoLoginTimeoutMs, signal ? AbortSignal.any([signal, gone]) : gone);
      }
      return verdictOf(page);
    },
    watch() {
      let nextTryAt = Date.now() + OUTAGE_RETRY_MS;
      let maySendLogin = true;
      return async (page) => {
        if (Date.now() >= nextTryAt) {
          nextTryAt = Date.now() + OUTAGE_RETRY_MS;
          // On any other page the user may be typing.
          if (await isOutage(page)) {
            await safeGoto(page, signInUrl(returnUrl));
            // The session may have ended, too, with nobody at the window.
            if (maySendLogin && (await isFormUntouched(page)))
              maySendLogin = !(await fillGettyLogin(page, username, password));
          }
        }
        return verdictOf(page);
      };
    },
    pollMs: POLL_MS,
    waitMs: Infinity,
    carriesCookies: true,
    afterwards: 'hide-again',
  };
}

/**
 * The portal's page never falls silent, but its application bar tells enough. The login form does not: it may stand
 * there only until the portal has recognised its user.
 */
async function openUntilKnown(page: Page, url: string): Promise<void> {
  const loaded = new AbortController();
  const loading = safeGoto(page, url).finally(() => loaded.abort());
  const wait = { timeout: Infinity, label: 'wait-for-app-bar', signal: loaded.signal };
  const untilBar = async () => {
    if (!(await waitUntil(() => page.$(APP_BAR_SEL), wait))) await loading;
  };
  await Promise.race([loading, untilBar()]);
}

function verdictOf(page: Page): SignInVerdict {
  return isSignedInAddress(page.url()) ? 'signed-in' : 'signed-out';
}

function waitForGettyLogin(page: Page, timeout: number, signal: AbortSignal): Promise<boolean> {
  const settings = { timeout, interval: POLL_MS, label: 'wait-for-getty-login', signal };
  return waitUntil(() => isSignedInAddress(page.url()), settings);
}

/** Whoever came while the form was loading may have begun to type. */
function isFormUntouched(page: Page): Promise<boolean> {
  return page.$$eval(`${SIGN_IN_SEL.username}, ${SIGN_IN_SEL.password}`, (fields) =>
    (fields as unknown as DomElement[]).every((field) => field.value === (field.getAttribute('value') ?? '')),
  );
}

/** False without a stored login, and without the form. */
async function fillGettyLogin(page: Page, username: string, password: string): Promise<boolean> {
  if (!username || !password) return false;
  const nameField = await page.$(SIGN_IN_SEL.username);
  const passwordField = await page.$(SIGN_IN_SEL.password);
  if (!nameField || !passwordField) {
    log('Login form fields not found');
    return false;
  }
  await nameField.click({ count: 3 });
  await nameField.type(username, { delay: KEY_DELAY_MS });
  await passwordField.click({ count: 3 });
  await passwordField.type(password, { delay: KEY_DELAY_MS });
  log('Credentials filled — clicking Sign In');
  await jsClick(page, SIGN_IN_SEL.button);
  return true;
}
