import type { DepositphotosFailure } from '../../../../common/agencies/deliveries/depositphotos';
import { errorText } from '../../../lib/error-text';
import { SERVER_USER_AGENT } from '../../browser/portal-request';
import type { PortalSession } from '../../browser/session';
import type { Emit } from '../../core/run-voice';
import { emitProgress } from '../events';
import { browserFailure, portalChangingFailure, portalUnreadableFailure } from '../failures';
import { log } from '../log';
import { mediaTypesOf } from '../media-type';
import { openDepositphotosSession } from './login';
import {
  createPagePortal,
  DepositphotosListChangingError,
  DepositphotosLoggedOutError,
  type Portal,
} from './page-portal';
import { readUnfinished, type UnfinishedIndex } from './unfinished';

/** What a step needs of the website. */
export interface Website {
  portal: Portal;
  /** Whether a new session is ready. Never fails; callers at the same moment share one login. */
  relogin(): Promise<boolean>;
}

/** A run's one browser. It lives inside the profile's lock. */
export interface SessionHolder extends Website {
  /** Whether the session is ready. Never fails. */
  open(): Promise<boolean>;
  close(): Promise<void>;
  /** Why the last login gave no session. */
  failure(): DepositphotosFailure | 'aborted';
  /** The user let a repeated login pass, and is not asked again in this run. */
  reloginFailed(): boolean;
  userAgent(): Promise<string>;
}

export function createSessionHolder({ emit, signal }: { emit: Emit; signal: AbortSignal }): SessionHolder {
  let live: PortalSession | undefined;
  let failure: DepositphotosFailure | 'aborted' = 'aborted';
  let isLoggedIn = false;
  let lost = false;
  let inFlight: Promise<boolean> | undefined;

  function begin(operation: () => Promise<boolean>): Promise<boolean> {
    inFlight ??= operation().finally(() => {
      inFlight = undefined;
    });
    return inFlight;
  }

  /** Unlike `close` it waits for no operation, and so may be part of one. */
  async function closeLive(): Promise<void> {
    const session = live;
    live = undefined;
    await session?.close();
  }

  async function logIn(): Promise<boolean> {
    try {
      const login = await openDepositphotosSession({
        signal,
        onProgress: (line) => emitProgress(emit, line),
      });
      live = login.session;
      isLoggedIn = login.ok;
      if (login.ok) log().info(`Depositphotos session ready (${login.via})`);
      else failure = login.code === 'aborted' ? 'aborted' : { code: login.code, error: login.error };
      return login.ok;
    } catch (error) {
      failure = signal.aborted ? 'aborted' : browserFailure(error);
      return false;
    }
  }

  async function logInAgain(): Promise<boolean> {
    if (signal.aborted) return false;
    if (lost) {
      log().warn(
        'Depositphotos is logged out, and the repeated login of this run was not completed — no new login window',
      );
      return false;
    }
    log().warn('Depositphotos is logged out — logging in again');
    await closeLive();
    if (await logIn()) return true;
    lost = !signal.aborted;
    return false;
  }

  return {
    open: () => begin(logIn),
    relogin: () => begin(logInAgain),
    async close() {
      while (inFlight) await inFlight;
      // The website gives a session a new id from time to time.
      if (isLoggedIn) await live?.saveCookies();
      await closeLive();
    },
    portal: createPagePortal(() => {
      if (!live) throw new Error('the Depositphotos browser is closed');
      return live.page;
    }),
    failure: () => failure,
    reloginFailed: () => lost,
    userAgent: async () => (live ? userAgentOf(live) : SERVER_USER_AGENT),
  };
}

/** The browser's own, as it is. */
async function userAgentOf({ browser }: PortalSession): Promise<string> {
  let trouble = "is not a browser's";
  try {
    const userAgent = (await browser.userAgent()).trim();
    if (/^Mozilla\/\d/.test(userAgent)) return userAgent;
  } catch (error) {
    trouble = `could not be read (${errorText(error)})`;
  }
  log().warn(`the Depositphotos browser's user agent ${trouble} — using a fixed Chrome user agent`);
  return SERVER_USER_AGENT;
}

/** The tabs that the names fall under, with at most one login. */
export async function readUnfinishedWithRelogin(
  holder: SessionHolder,
  names: readonly string[],
  signal: AbortSignal,
): Promise<{ index: UnfinishedIndex } | { failure: DepositphotosFailure } | 'aborted'> {
  for (let isFirst = true; ; isFirst = false) {
    try {
      return { index: await readUnfinished(holder.portal, mediaTypesOf(names), signal) };
    } catch (error) {
      if (signal.aborted) return 'aborted';
      if (error instanceof DepositphotosListChangingError) return { failure: portalChangingFailure() };
      if (!(isFirst && error instanceof DepositphotosLoggedOutError)) {
        return { failure: portalUnreadableFailure(error) };
      }
    }
    if (await holder.relogin()) continue;
    const failure = holder.failure();
    return failure === 'aborted' || signal.aborted ? 'aborted' : { failure };
  }
}
