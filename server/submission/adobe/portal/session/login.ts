/* Every caller holds the lock of Adobe's profile. A sign-in may swap the browser: read `session.page` anew. */
import { errorText } from '../../../../lib/error-text';
import { debugLog } from '../../../../lib/logger/debug-log';
import { type PortalSession, withSession } from '../../../browser/session';
import { type SignInOptions, signIn } from '../../../browser/sign-in';
import { PORTAL_URLS } from '../urls';
import { adobeSignInRules } from './sign-in-rules';

export const ADOBE_LOGIN_ERRORS = {
  signInNeeded: 'Adobe Stock needs you to sign in. Press Test login session in Settings → Credentials.',
  portalDidNotOpen: 'Adobe Stock did not open. Check your internet connection and try again.',
  signInNotFinished: 'The Adobe Stock sign-in was not finished within 5 minutes.',
  signInWindowClosed: 'The Adobe Stock sign-in window was closed before the sign-in finished.',
  missingCredentials: 'Missing Adobe credentials. Please save email and password in Settings → Credentials.',
} as const;

export type AdobeLoginCode = keyof typeof ADOBE_LOGIN_ERRORS;

/** Not `confirmed`: the portal's answer proved nothing either way, and the caller goes on. */
export type AdobeLoginResult =
  { ok: true; confirmed: boolean } | { ok: false; code: AdobeLoginCode; error: string };

interface AdobeLoginOptions extends Pick<SignInOptions, 'onNoLine'> {
  targetUrl?: string;
  allowVisible?: boolean;
  /** Told when a window takes the place of the hidden browser. */
  onModeSwitch?(): void;
}

type AdobePortalTestResult =
  | { ok: true }
  | {
      ok: false;
      code: AdobeLoginCode | 'notConfirmed' | 'other';
      error: string;
      params?: { detail: string };
    };

const CODES = {
  'window-needed': 'signInNeeded',
  'not-kept': 'signInNeeded',
  timeout: 'signInNotFinished',
  closed: 'signInWindowClosed',
  // A stop closes the window, and who stopped knows why.
  stopped: 'signInWindowClosed',
} as const;

const NOT_CONFIRMED =
  'Adobe Stock opened, but CVO could not confirm the sign-in. Try again in a few minutes.';

export async function ensureAdobeLoggedIn(
  session: PortalSession,
  { targetUrl, allowVisible = true, onNoLine, onModeSwitch }: AdobeLoginOptions = {},
): Promise<AdobeLoginResult> {
  let wasConfirmed = false;
  const rules = adobeSignInRules(targetUrl, () => {
    wasConfirmed = true;
  });
  const entry = await signIn(session, rules, {
    allowWindow: allowVisible,
    onNoLine,
    onStage: (stage) => stage === 'window' && session.mode === 'headless' && onModeSwitch?.(),
  });
  if (entry.outcome === 'signed-in') return { ok: true, confirmed: entry.confirmed };
  if (entry.outcome === 'closed' && wasConfirmed) return { ok: true, confirmed: true };
  return failure(entry.outcome === 'refused' ? entry.reason : CODES[entry.outcome]);
}

/** The sign-in of a check, which reads the portfolio next. */
export function handleAdobeLogin(session: PortalSession): Promise<AdobeLoginResult> {
  return ensureAdobeLoggedIn(session, { targetUrl: PORTAL_URLS.portfolio });
}

/** Passes only when the portal itself confirms the session. Never throws. */
export async function testAdobePortalConnection(): Promise<AdobePortalTestResult> {
  const log = (line: string) => debugLog('adobe-portal-test', line);
  try {
    const login = await withSession({ agency: 'adobe', flow: 'test-portal-connection' }, (session) =>
      ensureAdobeLoggedIn(session),
    );
    if (!login.ok) return login;
    if (login.confirmed) return { ok: true };
    log('Session opened but Adobe did not confirm it — not a pass');
    return { ok: false, code: 'notConfirmed', error: NOT_CONFIRMED };
  } catch (error) {
    const detail = errorText(error);
    log(`Test connection error: ${detail}`);
    if (detail.includes('net::ERR_')) return failure('portalDidNotOpen');
    return { ok: false, code: 'other', error: detail, params: { detail } };
  }
}

function failure(code: AdobeLoginCode) {
  return { ok: false, code, error: ADOBE_LOGIN_ERRORS[code] } as const;
}
