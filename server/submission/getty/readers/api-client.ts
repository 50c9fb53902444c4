/* Verdicts are read without a browser, on the cookies that the profile last saved. The caller holds its lock. */

import { AGENCIES } from '../../../../common/agencies/agencies';
import type { BrowserLockFlow } from '../../../../common/agencies/browser';
import { httpRequest } from '../../../lib/http-client';
import { loadCookieString } from '../../browser/cookies';
import { readJson } from '../../browser/portal-request';
import { PROFILE_DIRS } from '../../browser/profiles';
import { withSession } from '../../browser/session';
import { LOG_TAGS } from '../../core/run-log';
import type { EspAccess } from '../portal/api/esp-request';
import { logAs } from '../portal/log';
import { ESP_HOST, isSignInAddress } from '../portal/urls';
import { loginToGettyEsp, storedCredentials } from '../sign-in';

const [COOKIE_DOMAIN] = AGENCIES.getty.cookieDomains;
const REQUEST_TIMEOUT_MS = 60_000;

export const log = logAs(LOG_TAGS.getty);

export class GettySessionExpiredError extends Error {
  override name = 'GettySessionExpiredError';
  constructor() {
    super('Getty session expired');
  }
}

export class GettyHttpError extends Error {
  override name = 'GettyHttpError';
  constructor(
    readonly status: number,
    path: string,
  ) {
    super(`Getty API HTTP ${status} for ${path}`);
  }
}

export async function apiFetch(path: string, { cookie, signal }: EspAccess): Promise<unknown> {
  const started = Date.now();
  const request = { headers: { Cookie: cookie }, signal, timeoutMs: REQUEST_TIMEOUT_MS };
  const answer = await httpRequest(ESP_HOST + path, request);
  const text = await answer.text();
  const { status } = answer;
  log(`GET ${path} → ${status} in ${Date.now() - started}ms`);
  if (status === 401 || status === 403 || isSignInAddress(answer.url)) throw new GettySessionExpiredError();
  if (!answer.ok) throw new GettyHttpError(status, path);
  return readJson(text, AGENCIES.getty.name);
}

/** The saved cookies, or those of a sign-in when there are none. */
export async function gettyCookie(flow: BrowserLockFlow, signal?: AbortSignal): Promise<string> {
  return savedCookie() || refreshGettySession(flow, signal);
}

/** Sends the stored login in a hidden browser, and never calls the user. Gives the new cookies. */
export async function refreshGettySession(flow: BrowserLockFlow, signal?: AbortSignal): Promise<string> {
  const credentials = storedCredentials();
  if (!credentials) throw new Error('No Getty credentials configured — set them in Settings');
  const login = await withSession({ agency: 'getty', flow, signal }, (session) =>
    loginToGettyEsp(session, { ...credentials, allowVisible: false }),
  );
  if (login === 'stopped') throw new Error('Getty login aborted.');
  if (!login.ok) throw new Error(login.error);
  const cookie = savedCookie();
  if (!cookie) throw new Error('No cookies after login — login may have failed silently');
  return cookie;
}

/** When the session has expired, signs in once and reads again from the start. */
export async function readRenewing<Result>(
  flow: BrowserLockFlow,
  access: EspAccess,
  read: (access: EspAccess) => Promise<Result>,
): Promise<Result> {
  try {
    return await read(access);
  } catch (error) {
    if (!(error instanceof GettySessionExpiredError)) throw error;
    log(`${flow}: session expired — logging in again`);
    return read({ ...access, cookie: await refreshGettySession(flow, access.signal) });
  }
}

function savedCookie(): string {
  return loadCookieString(PROFILE_DIRS.getty, COOKIE_DOMAIN);
}
