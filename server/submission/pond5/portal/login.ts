/* No Pond5 login is stored. The user signs in, and passes every security check, in a window of the profile. */
import type { Page } from 'puppeteer-core';
import type { LaunchMode } from '../../browser/chrome/command';
import { withProfileLock } from '../../browser/profile-lock';
import { PROFILE_DIRS } from '../../browser/profiles';
import { type PortalSession, withSession } from '../../browser/session';
import {
  type SignInRules,
  type SignInStage,
  signIn,
  type UserWaitRules,
  waitForUser,
  wasWindowClosed,
} from '../../browser/sign-in';
import { log } from './log';
import { ensurePond5ProfileFree } from './review-window';
import {
  isLoggedInDomState,
  isPond5LoggedIn,
  openPond5Page,
  POND5_WINDOW_CLOSED,
  Pond5ChallengeError,
  readPond5LoginDomState,
} from './session-check';
import { POND5_MY_UPLOADS_URL } from './urls';

export const POND5_PROFILE_DIR = PROFILE_DIRS.pond5;
const HOLDER = { agency: 'pond5', flow: 'submit' } as const;

const POND5_LOGIN_POLL_INTERVAL_MS = 2000;
const POND5_LOGIN_RENAV_INTERVAL_MS = 15_000;
const MANUAL_BUDGET_MS = 300_000;
const MAX_SOLVES = 2;

const POND5_CAPTCHA_STATUS =
  'Pond5 security check (DataDome) — please complete it in the window that just opened…';

type OnStatus = (message: string) => void;

type Pond5LoginResult = { ok: true; via: 'saved-session' | 'manual' } | { ok: false; error: string };

/** Every Pond5 flow holds this for its whole length. Nothing inside may ask for it again. */
export function withPond5Profile<Result>(flow: () => Promise<Result>): Promise<Result> {
  return withProfileLock(POND5_PROFILE_DIR, flow, HOLDER);
}

/** A stop closes the browser of that moment, and what fails for want of it becomes "stopped". */
export async function withPond5Browser<Result>(
  options: { mode: LaunchMode; signal?: AbortSignal },
  body: (session: PortalSession) => Promise<Result>,
): Promise<Result | 'stopped'> {
  await ensurePond5ProfileFree();
  return withSession({ ...HOLDER, ...options }, body);
}

/** Succeeds only on a page that is signed in. A session that began hidden ends hidden, if Pond5 lets it. */
export async function loginToPond5(session: PortalSession, onStatus: OnStatus): Promise<Pond5LoginResult> {
  let isChallenged = false;
  const rules: SignInRules = {
    ...USER_WAIT,
    carriesCookies: true,
    afterwards: 'hide-again',
    async check({ page }, moment) {
      if (moment === 'window') {
        await openPond5Page(page, POND5_MY_UPLOADS_URL);
        return 'signed-out';
      }
      if (await isPond5LoggedIn(page)) return 'signed-in';
      isChallenged = (await readPond5LoginDomState(page))?.dataDomeChallengePresent ?? false;
      return 'signed-out';
    },
  };
  const onStage = (stage: SignInStage) => {
    if (stage === 'checking') onStatus('Checking saved Pond5 session…');
    if (stage === 'window') {
      onStatus(
        isChallenged ? POND5_CAPTCHA_STATUS : 'Please log in to Pond5 in the window that just opened…',
      );
    }
    if (stage === 'signed-in-by-user') onStatus('Pond5 manual login complete ✓ (session saved)');
  };
  const fail = (status: string, error: string) => {
    onStatus(status);
    return { ok: false, error } as const;
  };

  const entry = await signIn(session, rules, { onStage });
  if (entry.outcome === 'signed-in') {
    if (entry.via === 'user') return { ok: true, via: 'manual' };
    log().info('Already logged in via saved session (DOM-verified)');
    onStatus('Pond5 login OK ✓ (saved session)');
    return { ok: true, via: 'saved-session' };
  }
  if (entry.outcome === 'not-kept') {
    return fail(
      'Pond5 session could not be confirmed after login — FAILED',
      'Pond5 session could not be verified after manual login.',
    );
  }
  if (isChallenged) return { ok: false, error: challengeFailure(entry.outcome) };
  return entry.outcome === 'stopped'
    ? fail('Pond5 login aborted', 'Pond5 login aborted.')
    : fail('Pond5 manual login was not completed — FAILED', 'Pond5 manual login was not completed.');
}

/** Hands a security check to the user, then does the step again from its start. The window stays after that. */
export async function withPond5ChallengeRecovery<Result>(
  session: PortalSession,
  onStatus: OnStatus,
  step: (page: Page) => Promise<Result>,
): Promise<Result> {
  for (let solved = 0; ; solved++) {
    try {
      return await step(session.page);
    } catch (error) {
      if (!(error instanceof Pond5ChallengeError)) {
        throw (await wasWindowClosed(session)) ? new Error(POND5_WINDOW_CLOSED) : error;
      }
    }
    if (solved >= MAX_SOLVES) {
      throw new Error('Pond5 security check kept re-appearing — complete it on Pond5 and run again.');
    }
    onStatus(POND5_CAPTCHA_STATUS);
    await escalateForPond5Challenge(session, onStatus);
  }
}

async function escalateForPond5Challenge(session: PortalSession, onStatus: OnStatus): Promise<void> {
  if (session.mode === 'headless') {
    await session.saveCookies();
    await session.relaunch('visible');
    await openPond5Page(session.page, POND5_MY_UPLOADS_URL);
  }
  onStatus(POND5_CAPTCHA_STATUS);
  const { outcome } = await waitForUser(session, USER_WAIT);
  if (outcome !== 'signed-in') throw new Error(challengeFailure(outcome));
}

function challengeFailure(outcome: string): string {
  if (outcome === 'closed') return POND5_WINDOW_CLOSED;
  return outcome === 'stopped'
    ? 'Pond5 security check aborted.'
    : 'Pond5 security check was not completed in time.';
}

const USER_WAIT: UserWaitRules = {
  pollMs: POND5_LOGIN_POLL_INTERVAL_MS,
  waitMs: MANUAL_BUDGET_MS,
  watch() {
    let recheckAt = Date.now() + POND5_LOGIN_RENAV_INTERVAL_MS;
    return async (page) => {
      const state = await readPond5LoginDomState(page);
      if (isLoggedInDomState(state)) return 'signed-in';
      if (state?.passwordFieldPresent || state?.dataDomeChallengePresent) {
        // A navigation would wipe what the user is doing. Once it has gone, it was most likely sent.
        recheckAt = 0;
      } else if (state && Date.now() >= recheckAt) {
        recheckAt = Date.now() + POND5_LOGIN_RENAV_INTERVAL_MS;
        if (await isPond5LoggedIn(page)) return 'signed-in';
      }
      return 'signed-out';
    };
  },
};
