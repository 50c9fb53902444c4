/* The one way into a portal. An agency brings its rules. A human check is always answered by the user. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../lib/error-text';
import { createAwakeClock, pollUntil, retry } from '../../lib/waits';
import { logBrowser } from './log';
import { LINE_WAIT_MS, NO_LINE_TEXT } from './portal-request';
import { isGoneSoon, type PortalSession } from './session';

/** "unconfirmed": the portal's answer proves nothing either way. The flow goes on, but nothing is saved. */
export type SignInVerdict = 'signed-in' | 'unconfirmed' | 'signed-out';

/** An agency's own reason to give up, such as a portal that did not open. */
export interface Refused<Reason> {
  outcome: 'refused';
  reason: Reason;
}

/** Which browser is asked: the caller's, the window opened for the user, or one of the two after that. */
export type SignInMoment = 'first' | 'window' | 'hidden-again' | 'visible-again';

export interface UserWaitRules {
  /** Begins a wait, and gives the look that is then taken again and again. One that fails means "not yet". */
  watch(session: PortalSession): (page: Page) => SignInVerdict | Promise<SignInVerdict>;
  pollMs: number;
  /** `Infinity` for no limit. */
  waitMs: number;
}

export interface SignInRules<Reason = never> extends UserWaitRules {
  /** Leads the page to the portal and asks it. Leaves a signed-out page where the user can sign in. */
  check(session: PortalSession, moment: SignInMoment): Promise<SignInVerdict | Refused<Reason>>;
  /** What may work without the user: sending a stored login, or waiting for the portal to renew the session. */
  unattended?(session: PortalSession): Promise<SignInVerdict>;
  /** The last word before the user is called. */
  refuseWindow?(): Refused<Reason> | undefined;
  /** Once the window stands, as to type a stored login. The user can do without, so it may fail. */
  prepareWindow?(page: Page): Promise<unknown>;
  /** Whether a signed-out browser's cookies are saved for the window, over those of the last sign-in. */
  carriesCookies: boolean;
  /** What becomes of a window that was opened only for the sign-in. */
  afterwards: 'stay-visible' | 'hide-again';
}

export type SignInStage = 'checking' | 'unattended' | 'window' | 'waiting' | 'signed-in-by-user';

const LINE_LOOK_MS = 3000;
/** No two looks lie further apart, unless the computer has slept. */
const BETWEEN_LOOKS_MS = 10_000;
/** Chrome's words for it. Never those for a portal that does not answer, or refuses. */
const NO_LINE =
  /ERR_(INTERNET_DISCONNECTED|NAME_NOT_RESOLVED|NAME_RESOLUTION_FAILED|DNS_TIMED_OUT|ADDRESS_UNREACHABLE|NETWORK_(CHANGED|IO_SUSPENDED))/;

export interface SignInOptions {
  /** False where nobody expects a window. */
  allowWindow?: boolean;
  /** Given by a run, which may begin before the Wi-Fi is up. It waits for a missing line then, and is told so. */
  onNoLine?(text: string): void;
  /** For the agency to put into its own words. */
  onStage?(stage: SignInStage): void;
}

export interface SignedIn {
  outcome: 'signed-in';
  via: 'saved-session' | 'unattended' | 'user';
  confirmed: boolean;
}

type UserWaitResult = SignedIn | { outcome: 'closed' | 'stopped' | 'timeout' };

/** "not-kept": the user signed in, but no new browser is let in with those cookies. */
type SignInResult<Reason = never> =
  UserWaitResult | Refused<Reason> | { outcome: 'window-needed' | 'not-kept' };

/**
 * Asks the portal; if need be shows one window and waits for the user. Saves the cookies of a confirmed sign-in.
 * Throws what the browser throws, unless a stop or a closed window was the cause.
 */
export async function signIn<Reason = never>(
  session: PortalSession,
  rules: SignInRules<Reason>,
  options: SignInOptions = {},
): Promise<SignInResult<Reason>> {
  try {
    const result = await climb(session, rules, options);
    return result.outcome !== 'signed-in' && session.signal?.aborted ? { outcome: 'stopped' } : result;
  } catch (error) {
    if (session.signal?.aborted) return { outcome: 'stopped' };
    if (error instanceof WindowClosed) return { outcome: 'closed' };
    throw error;
  }
}

/**
 * Announces the wait and watches the visible window until the user is through. On its own it serves a human check
 * that comes up in the middle of a run.
 */
export async function waitForUser(session: PortalSession, rules: UserWaitRules): Promise<UserWaitResult> {
  const { page, signal, gone } = session;
  const look = rules.watch(session);
  const isThrough = async () => {
    const verdict = await (async () => look(page))().catch(() => 'signed-out' as const);
    return verdict !== 'signed-out' && verdict;
  };
  const waited = await session.waitingForUser(() =>
    pollUntil(isThrough, {
      everyMs: rules.pollMs,
      timeoutMs: rules.waitMs,
      signal: signal ? AbortSignal.any([signal, gone]) : gone,
    }),
  );
  if (waited.outcome === 'done') return admit(session, waited.value, 'user');
  if (waited.outcome === 'timeout') return waited;
  // A stop closes the window too.
  return { outcome: signal?.aborted ? 'stopped' : 'closed' };
}

async function climb<Reason>(
  session: PortalSession,
  rules: SignInRules<Reason>,
  { allowWindow = true, onNoLine, onStage }: SignInOptions,
): Promise<SignInResult<Reason>> {
  /** Nothing while the portal says "signed out". */
  const ask = async (via: SignedIn['via'], question: () => Promise<SignInVerdict | Refused<Reason>>) => {
    const answer = await noticingClose(session, question);
    if (answer === 'signed-out') return undefined;
    return typeof answer === 'string' ? admit(session, answer, via) : answer;
  };
  const askAnew = async (via: SignedIn['via'], moment: SignInMoment) => {
    await session.relaunch(moment === 'hidden-again' ? 'headless' : 'visible');
    return ask(via, () => rules.check(session, moment));
  };
  const wasHidden = session.mode === 'headless';

  onStage?.('checking');
  const askFirst = () => ask('saved-session', () => rules.check(session, 'first'));
  const asked = onNoLine ? await withLine(askFirst, onNoLine, session.signal) : await askFirst();
  if (asked) return asked;

  const { unattended } = rules;
  if (unattended) {
    onStage?.('unattended');
    const byItself = await ask('unattended', () => unattended(session));
    if (byItself) return byItself;
  }

  if (!allowWindow) return { outcome: 'window-needed' };
  const refusal = rules.refuseWindow?.();
  if (refusal) return refusal;
  onStage?.('window');
  if (wasHidden) {
    if (rules.carriesCookies) await session.saveCookies();
    // A portal may let a window in where it turned the hidden browser away.
    const inWindow = await askAnew('saved-session', 'window');
    if (inWindow) return inWindow;
  }

  onStage?.('waiting');
  await rules.prepareWindow?.(session.page).catch((error: unknown) => {
    logBrowser(`Could not prepare the sign-in window: ${errorText(error)}`);
  });
  let byUser = await waitForUser(session, rules);
  if (byUser.outcome === 'timeout') {
    // The sign-in may be in another tab. Asked no sooner, for it takes this one away from what is being typed there.
    const answer = await rules.check(session, 'visible-again').catch(() => undefined);
    if (answer === 'signed-in') byUser = await admit(session, answer, 'user');
  }
  if (byUser.outcome !== 'signed-in') return byUser;
  onStage?.('signed-in-by-user');
  if (!wasHidden || rules.afterwards === 'stay-visible') return byUser;

  // The user has done their part, and is not asked a second time.
  const kept = (await askAnew('user', 'hidden-again')) ?? (await askAnew('user', 'visible-again'));
  return kept ?? { outcome: 'not-kept' };
}

/** Waits up to a minute for a missing line. It may ask several times, so the question must change nothing. */
export async function withLine<Answer>(
  question: () => Promise<Answer>,
  onNoLine: (text: string) => void,
  signal?: AbortSignal,
): Promise<Answer | { outcome: 'stopped' }> {
  const awayFor = createAwakeClock(BETWEEN_LOOKS_MS);
  const ask = (attempt: number) => {
    if (attempt === 2) onNoLine(NO_LINE_TEXT);
    return question();
  };
  const answer = await retry(ask, {
    attempts: Infinity,
    delayMs: LINE_LOOK_MS,
    shouldRetry: (error) => NO_LINE.test(errorText(error)) && awayFor() < LINE_WAIT_MS,
    signal,
  });
  return answer.outcome === 'done' ? answer.value : answer;
}

async function admit(
  session: PortalSession,
  verdict: Exclude<SignInVerdict, 'signed-out'>,
  via: SignedIn['via'],
): Promise<SignedIn> {
  const confirmed = verdict === 'signed-in';
  if (confirmed) await session.saveCookies();
  return { outcome: 'signed-in', via, confirmed };
}

class WindowClosed extends Error {}

async function noticingClose<Answer>(session: PortalSession, step: () => Promise<Answer>): Promise<Answer> {
  try {
    return await step();
  } catch (error) {
    throw (await wasWindowClosed(session)) ? new WindowClosed() : error;
  }
}

/** Asked after a step has failed: whether that was for want of its window. */
export async function wasWindowClosed(session: PortalSession): Promise<boolean> {
  return session.mode === 'visible' && (await isGoneSoon(session));
}
