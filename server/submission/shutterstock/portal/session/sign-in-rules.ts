/* Signed in is whoever is not sent to a sign-in address. The stored login is typed, but only the user sends it. */
import type { Page } from 'puppeteer-core';
import { sleep } from '../../../../lib/waits';
import { autoFillCredentials, EMAIL_FIELD, isLoginPage, PASSWORD_FIELD } from '../../../browser/login-page';
import { LoginRequiredError } from '../../../browser/page-reads';
import type { SessionOptions } from '../../../browser/session';
import type { SignInRules, SignInVerdict, UserWaitRules } from '../../../browser/sign-in';
import { PORTAL_URLS } from '../urls';
import { restoreShutterstockCookies } from './cookies';

const LOGIN_WAIT_MS = 300_000;
export const LOGIN_TIMED_OUT = 'Login timed out';
/** For the portal's own scripts, which draw the form and finish a sign-in. */
export const SETTLE_MS = 1000;

const LOGIN_POLL_MS = 1000;
const LOAD_TIMEOUT_MS = 30_000;
const FORM_WAIT_MS = 10_000;
const LOGIN_FIELD = `${EMAIL_FIELD}, ${PASSWORD_FIELD}`;

export interface Login {
  user?: string | null;
  password?: string | null;
}

/** What every browser on this profile is opened with. */
export function shutterstockSession<Options extends Pick<SessionOptions, 'flow'> & Partial<SessionOptions>>(
  options: Options,
): Options & Pick<SessionOptions, 'agency' | 'restore'> {
  return { agency: 'shutterstock', restore: restoreShutterstockCookies, ...options };
}

/** Leaves the page on the portal, as requests from inside it need. A load that fails is no lost session. */
export async function ensureShutterstockSession(
  page: Page,
  url: string = PORTAL_URLS.dashboard,
): Promise<void> {
  if ((await visit(page, url)) === 'signed-out') throw new LoginRequiredError('SS');
}

export const LOGIN_WAIT: UserWaitRules = {
  watch: () => verdictOf,
  pollMs: LOGIN_POLL_MS,
  waitMs: LOGIN_WAIT_MS,
};

/** `login` is asked only when there is a form to fill. */
export function signInRulesFor(login: () => Login, targetUrl: string = PORTAL_URLS.dashboard): SignInRules {
  return {
    ...LOGIN_WAIT,
    check: (session) => visit(session.page, targetUrl),
    async prepareWindow(page) {
      await sleep(SETTLE_MS);
      await typeLogin(page, login());
    },
    carriesCookies: false,
    afterwards: 'stay-visible',
  };
}

/** Never fails: the user can type as well, and may have left the form already. */
export async function typeLogin(page: Page, { user, password }: Login): Promise<void> {
  await page.waitForSelector(LOGIN_FIELD, { timeout: FORM_WAIT_MS }).catch(() => {});
  if (isLoginPage(page.url())) await autoFillCredentials(page, user, password).catch(() => {});
}

async function visit(page: Page, url: string): Promise<SignInVerdict> {
  await page.goto(url, { waitUntil: 'domcontentloaded', timeout: LOAD_TIMEOUT_MS });
  return verdictOf(page);
}

function verdictOf(page: Page): SignInVerdict {
  return isLoginPage(page.url()) ? 'signed-out' : 'signed-in';
}
