/* No password of the website is stored, and its form is never filled: the user logs in by hand, in a window. */
import type { Page } from 'puppeteer-core';
import { parseJson } from '../../../../common/json';
import { errorText } from '../../../lib/error-text';
import { sleep, within } from '../../../lib/waits';
import { safeGoto } from '../../browser/navigation';
import { withProfileLock } from '../../browser/profile-lock';
import { PROFILE_DIRS } from '../../browser/profiles';
import { openSession, type PortalSession } from '../../browser/session';
import { type SignInRules, type SignInStage, type SignInVerdict, signIn } from '../../browser/sign-in';
import type { Progress } from '../events';
import { log } from '../log';
import { askPage, DEPOSITPHOTOS_ORIGIN } from './page-portal';
import { UNFINISHED_PAGE_PATH, unfinishedPath } from './unfinished';

const DEPOSITPHOTOS_UNFINISHED_URL = DEPOSITPHOTOS_ORIGIN + UNFINISHED_PAGE_PATH;
const DEPOSITPHOTOS_LOGIN_POLL_MS = 3000;
const DEPOSITPHOTOS_LOGIN_BUDGET_MS = 5 * 60_000;
/** The page may never fall silent. */
const QUIET_TIMEOUT_MS = 15_000;
const CHECK_ATTEMPTS = 3;
const HOLDER = { agency: 'depositphotos', flow: 'submit' } as const;

const DEPOSITPHOTOS_CHECKING_LOGIN = 'Checking the Depositphotos login…';
const DEPOSITPHOTOS_LOGIN_NEEDED = 'Log in to Depositphotos in the window that just opened';
const DEPOSITPHOTOS_LOGIN_NOT_COMPLETED =
  'Depositphotos login was not completed within 5 minutes. Nothing was sent — press the button again and log in in the window that opens.';
const DEPOSITPHOTOS_LOGIN_WINDOW_CLOSED =
  'The Depositphotos login window was closed before the login finished. Nothing was sent — press the button again and log in in the window that opens.';
const DEPOSITPHOTOS_LOGIN_UNCONFIRMED =
  'The Depositphotos login could not be confirmed after logging in. Nothing was sent — press the button again.';
const LOGIN_ABORTED = 'Depositphotos login stopped.';

interface LoginFailure {
  code: 'aborted' | 'loginWindowClosed' | 'loginNotCompleted';
  error: string;
}

/** Either way the session is the caller's to close. */
export type DepositphotosLoginResult = { session: PortalSession } & (
  | { ok: true; via: 'saved-session' | 'manual' }
  | ({ ok: false } & LoginFailure)
);

const DEPOSITPHOTOS_SIGN_IN: SignInRules = {
  async check({ page, signal }, moment) {
    await within(
      Infinity,
      safeGoto(page, DEPOSITPHOTOS_UNFINISHED_URL, { timeout: QUIET_TIMEOUT_MS }),
      signal,
    );
    // The wait for the user makes the window's first check.
    return moment === 'window' ? 'signed-out' : checkPatiently(page, signal);
  },
  watch: () => async (page) => verdictOf(await checkDepositphotosSession(page)),
  pollMs: DEPOSITPHOTOS_LOGIN_POLL_MS,
  waitMs: DEPOSITPHOTOS_LOGIN_BUDGET_MS,
  carriesCookies: true,
  afterwards: 'hide-again',
};

export function withDepositphotosProfile<Result>(body: () => Promise<Result>): Promise<Result> {
  return withProfileLock(PROFILE_DIRS.depositphotos, body, HOLDER);
}

/** Inside `withDepositphotosProfile`. Throws what the browser throws, with no browser left open. */
export async function openDepositphotosSession({
  signal,
  onProgress,
}: {
  signal?: AbortSignal;
  onProgress(progress: Progress): void;
}): Promise<DepositphotosLoginResult> {
  onProgress({ code: 'checkingLogin', message: DEPOSITPHOTOS_CHECKING_LOGIN });
  // After a stop a batch is still cancelled, or read back.
  const session = await openSession({ ...HOLDER, signal, staysOpenOnStop: true });
  const onStage = (stage: SignInStage) => {
    if (stage !== 'waiting') return;
    onProgress({ code: 'loginNeeded', message: DEPOSITPHOTOS_LOGIN_NEEDED });
    log().info('login: waiting for the user in a visible window');
  };
  const entry = await signIn(session, DEPOSITPHOTOS_SIGN_IN, { onStage }).catch(async (error: unknown) => {
    await session.close();
    throw error;
  });

  if (entry.outcome !== 'signed-in') {
    const failure = failureOf(entry.outcome);
    log().warn(`login: ${failure.code}`);
    return { ok: false, session, ...failure };
  }
  const isManual = entry.via === 'user';
  const where = session.mode === 'headless' ? 'headless' : 'in a visible window';
  log().info(
    isManual ? `login: manual login complete, continuing ${where}` : 'login: saved session is valid',
  );
  return { ok: true, session, via: isManual ? 'manual' : 'saved-session' };
}

function failureOf(outcome: string): LoginFailure {
  if (outcome === 'stopped') return { code: 'aborted', error: LOGIN_ABORTED };
  if (outcome === 'closed') return { code: 'loginWindowClosed', error: DEPOSITPHOTOS_LOGIN_WINDOW_CLOSED };
  const error = outcome === 'not-kept' ? DEPOSITPHOTOS_LOGIN_UNCONFIRMED : DEPOSITPHOTOS_LOGIN_NOT_COMPLETED;
  return { code: 'loginNotCompleted', error };
}

type SessionCheck = 'logged-in' | 'logged-out' | 'not-yet';

const verdictOf = (check: SessionCheck): SignInVerdict =>
  check === 'logged-in' ? 'signed-in' : 'signed-out';

/** A page that is still being redirected cannot answer. */
async function checkPatiently(page: Page, signal?: AbortSignal): Promise<SignInVerdict> {
  for (let attempt = 1; ; attempt++) {
    const check = await checkDepositphotosSession(page, signal);
    if (check !== 'not-yet' || attempt === CHECK_ATTEMPTS || signal?.aborted) return verdictOf(check);
    await sleep(DEPOSITPHOTOS_LOGIN_POLL_MS, signal);
  }
}

async function checkDepositphotosSession(page: Page, signal?: AbortSignal): Promise<SessionCheck> {
  // As on the page of an identity provider.
  if (!isDepositphotosUrl(page.url())) return 'not-yet';
  try {
    const { url, text } = await askPage(page, { method: 'GET', path: unfinishedPath('video', 0, 1) }, signal);
    return parseJson(text) !== undefined && !url.includes('/login.html') ? 'logged-in' : 'logged-out';
  } catch (error) {
    log().debug(`session check not answered yet: ${errorText(error)}`);
    return 'not-yet';
  }
}

function isDepositphotosUrl(url: string): boolean {
  return (
    URL.canParse(url) && `.${new URL(url).hostname}`.endsWith(`.${new URL(DEPOSITPHOTOS_ORIGIN).hostname}`)
  );
}
