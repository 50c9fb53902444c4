/* The way in for every flow, with the login that the settings hold. The caller holds the profile's lock. */
import type { BrowserLockFlow } from '../../../common/agencies/browser';
import { sleep } from '../../lib/waits';
import { getSetting } from '../../services/storage/settings';
import { type NavigationOptions, safeGoto } from '../browser/navigation';
import { LoginRequiredError } from '../browser/page-reads';
import { assertProfileLockHeld } from '../browser/profile-lock';
import { isGoneSoon, openSession, type PortalSession } from '../browser/session';
import { type SignInOptions, type SignInRules, type SignInStage, signIn } from '../browser/sign-in';
import { log } from './portal/log';
import {
  ensureShutterstockSession,
  LOGIN_TIMED_OUT,
  type Login,
  SETTLE_MS,
  shutterstockSession,
  signInRulesFor,
} from './portal/session/sign-in-rules';

export { shutterstockSession };

const SHUTTER_LOGIN_NOT_COMPLETED = 'Shutterstock login not completed';

type SignInAnswer = { ok: true } | { ok: false; error: string };

interface LoginOptions extends Pick<SignInOptions, 'onNoLine'> {
  /** Names the flow in the log. */
  flow?: BrowserLockFlow;
  /** The window stands, and the wait for the user begins. */
  onLoginWindow?(): void;
}

export function storedLogin(): Login {
  return { user: getSetting('shutterstock_user'), password: getSetting('shutterstock_pass') };
}

export function shutterstockSignInRules(targetUrl?: string): SignInRules {
  return signInRulesFor(storedLogin, targetUrl);
}

/**
 * Leaves the session signed in on the dashboard, with its cookies saved. Shows one window at most, which then
 * stays. A stop and a closed window answer like a time-out; what is no matter of the sign-in is thrown.
 */
export async function ensureShutterstockLoggedIn(
  session: PortalSession,
  { flow = 'submit', onNoLine, onLoginWindow }: LoginOptions,
): Promise<SignInAnswer> {
  assertProfileLockHeld(session.profile);
  const onStage = (stage: SignInStage) => {
    if (stage === 'waiting') onLoginWindow?.();
    if (stage === 'window' && session.mode === 'headless') {
      log(`${flow}: headless session needs a login — switching to a visible browser`);
    }
  };
  const entry = await signIn(session, signInRulesFor(storedLogin), { onNoLine, onStage });
  if (entry.outcome !== 'signed-in') {
    log(`${flow}: the login wait ended ${entry.outcome} — login not completed`);
    return { ok: false, error: LOGIN_TIMED_OUT };
  }
  if (entry.via !== 'user') return { ok: true };

  // Leaving the form is not yet a sign-in.
  await sleep(SETTLE_MS, session.signal);
  try {
    await ensureShutterstockSession(session.page);
    return { ok: true };
  } catch (error) {
    if (error instanceof LoginRequiredError) return { ok: false, error: error.message };
    if (session.signal?.aborted || (await isGoneSoon(session))) return { ok: false, error: LOGIN_TIMED_OUT };
    throw error;
  }
}

/** A signed-in page at an address, for a read in the background. The caller closes the session it gets. */
export async function openShutterstockSession(
  targetUrl: string,
  { flow, gotoOptions }: { flow: BrowserLockFlow; gotoOptions?: NavigationOptions },
): Promise<{ ok: true; session: PortalSession } | { ok: false; error: string }> {
  const session = await openSession(shutterstockSession({ flow }));
  try {
    const entry = await ensureShutterstockLoggedIn(session, { flow });
    if (entry.ok) {
      await safeGoto(session.page, targetUrl, gotoOptions);
      return { ok: true, session };
    }
    log(`${flow}: ${SHUTTER_LOGIN_NOT_COMPLETED} (${entry.error})`);
  } catch (error) {
    await session.close();
    throw error;
  }
  await session.close();
  return { ok: false, error: SHUTTER_LOGIN_NOT_COMPLETED };
}
