import type { LoginTestAnswer } from '../../../common/agencies/accounts';
import { AGENCIES, type AgencyId, isTrackedAgency } from '../../../common/agencies/agencies';
import type { ChromeProbeOutcome } from '../../../common/agencies/browser';
import { callServer, describeServerError } from '../client/api';
import { unlockCredentials } from '../settings/credentials';
import { type Translate, translateErrorCode } from '../text/i18n';
import { credentialsOf } from './credentials';

/* Trying the stored logins. An answer may take as long as the user needs to sign in: nothing here has a time limit. */

export const ADOBE_UPLOAD_PAGE_URL = `${AGENCIES.adobe.website}/en/uploads?upload=1`;

export type LoginResult =
  { ok: true; wasSaved?: boolean } | { ok: false; message: string; code?: string; isWrongLogin?: boolean };

interface Refusal extends Pick<LoginTestAnswer, 'code' | 'params'> {
  /** A text from the agencies' routes, a record from the layers before them. */
  error?: unknown;
}

export async function testLogin(agency: AgencyId, t: Translate, scope?: 'portal'): Promise<LoginResult> {
  const refusal = await unlockCredentials(scope ? ['adobestock_pass'] : credentialsOf(agency));
  if (refusal) return { ok: false, message: refusal };
  const route = `/api/${isTrackedAgency(agency) ? 'microstock/' : ''}${agency}/test-connection`;
  return ask<LoginTestAnswer>(scope ? `${route}?scope=${scope}` : route, t, (answer) => {
    if (answer.success) return { ok: true };
    // Shutterstock's answers always name their outcome.
    const isUnknown = agency === 'shutterstock' && !answer.outcome;
    const fallbackKey = isUnknown ? 'unexpectedAnswer' : 'connectionFailed';
    return {
      ok: false,
      message: wordRefusal(agency, answer, t(`settings:credentials.${fallbackKey}`), t),
      code: answer.code,
      isWrongLogin: answer.outcome === 'wrong-credentials',
    };
  });
}

/** For the agencies at which the user signs in by hand, in a window that the server opens. */
export function logInByBrowser(agency: 'pond5' | 'depositphotos', t: Translate): Promise<LoginResult> {
  const fallback = t('settings:credentials.agencyLoginFailed', { agency: AGENCIES[agency].name });
  return ask<Refusal & { ok?: boolean; via?: string }>(`/api/${agency}/login`, t, (answer) =>
    answer.ok
      ? { ok: true, wasSaved: answer.via === 'saved-session' }
      : { ok: false, message: wordRefusal(agency, answer, fallback, t) },
  );
}

async function ask<Body>(
  path: string,
  t: Translate,
  read: (body: Partial<Body>) => LoginResult,
): Promise<LoginResult> {
  try {
    return read((await callServer<Body>(path, { method: 'POST' })).body ?? {});
  } catch (error) {
    return { ok: false, message: describeServerError(error, t) };
  }
}

function wordRefusal(
  agency: AgencyId,
  { error, code, params }: Refusal,
  fallback: string,
  t: Translate,
): string {
  const text = error ? translateErrorCode(describeServerError(error, t), t) : fallback;
  if (!code) return text;
  const detail = translateErrorCode(params?.detail, t);
  return t(`settings:credentials.${agency}.error.${code}`, { ...params, detail, defaultValue: text });
}

/** What the last try to start Chrome found. Nothing when the server could not tell. */
export const readChromePreflight = () => askChromePreflight('GET');

/** Starts Chrome once, so that macOS asks for its permission now. */
export const runChromePreflight = () => askChromePreflight('POST');

async function askChromePreflight(method: 'GET' | 'POST'): Promise<ChromeProbeOutcome['result'] | undefined> {
  const answer = await callServer<ChromeProbeOutcome>('/api/submission/chrome-preflight', { method }).catch(
    () => undefined,
  );
  return answer?.body?.result;
}
