import type { Page } from 'puppeteer-core';
import { sleep } from '../../../lib/waits';
import { safeGoto } from '../../browser/navigation';
import { isOutage, jsClick, waitUntil } from '../../browser/page-steps';
import type { SignInRules, SignInVerdict } from '../../browser/sign-in';
import { log } from './log';
import { SIGN_IN_SEL } from './selectors';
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
      await safeGoto(page, url);
      await sleep(REDIRECT_MS, signal);
      const verdict = verdictOf(page);
      // The user has signed in and is not asked again; the next page tells if that was not enough.
      return verdict === 'signed-out' && moment === 'visible-again' ? 'unconfirmed' : verdict;
    },
    async unattended({ page, signal, gone }) {
      signal?.throwIfAborted();
      log('Login page detected — filling credentials');
      if (username && password && (await fillGettyLogin(page, username, password))) {
        await waitForGettyLogin(page, autoLoginTimeoutMs, signal ? AbortSignal.any([signal, gone]) : gone);
      }
      return verdictOf(page);
    },
    watch() {
      let nextTryAt = Date.now() + OUTAGE_RETRY_MS;
      return async (page) => {
        if (Date.now() >= nextTryAt) {
          nextTryAt = Date.now() + OUTAGE_RETRY_MS;
          // On any other page the user may be typing.
          if (await isOutage(page)) await safeGoto(page, signInUrl(returnUrl));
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

function verdictOf(page: Page): SignInVerdict {
  return isSignedInAddress(page.url()) ? 'signed-in' : 'signed-out';
}

function waitForGettyLogin(page: Page, timeout: number, signal: AbortSignal): Promise<boolean> {
  const settings = { timeout, interval: POLL_MS, label: 'wait-for-getty-login', signal };
  return waitUntil(() => isSignedInAddress(page.url()), settings);
}

/** False when the form is not there. */
async function fillGettyLogin(page: Page, username: string, password: string): Promise<boolean> {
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
