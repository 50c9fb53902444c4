/* The way into the portal for every flow. The caller holds the profile's lock, and closes the session. */
import { getSetting } from '../../services/storage/settings';
import { type PortalSession, withSession } from '../browser/session';
import {
  type SignedIn,
  type SignInOptions,
  type SignInRules,
  type SignInStage,
  signIn,
} from '../browser/sign-in';
import { log } from './portal/log';
import { type GettyCredentials, type GettySignInOptions, gettySignInRules } from './portal/sign-in-rules';

interface GettyLoginOptions extends GettySignInOptions, Pick<SignInOptions, 'onNoLine'> {
  /** Whether the user may be called to a window. Yes unless given. */
  allowVisible?: boolean;
  onStatus?(text: string): void;
}

export type GettyLoginResult =
  { ok: true; via: 'saved-session' | 'auto-login' | 'manual' } | { ok: false; error: string };

const STAGE_TEXTS: Partial<Record<SignInStage, string>> = {
  checking: 'Checking saved Getty session…',
  unattended: 'Auto-logging in to Getty ESP…',
  window: 'Getty needs manual login / CAPTCHA — opening a browser window, please complete it…',
  'signed-in-by-user': 'Getty manual login complete ✓',
};

const WAYS_IN = { 'saved-session': 'saved-session', unattended: 'auto-login', user: 'manual' } as const;

/** Null unless both are stored. */
export function storedCredentials(): GettyCredentials | null {
  const username = getSetting('getty_esp_username');
  const password = getSetting('getty_esp_password');
  return username && password ? { username, password } : null;
}

export function storedSignInRules(targetUrl?: string): SignInRules {
  const returnUrl = targetUrl && new URL(targetUrl).pathname;
  return gettySignInRules({ username: '', password: '', ...storedCredentials(), returnUrl });
}

/** May swap the session's browser for a window and back: read `session.page` anew afterwards. */
export async function loginToGettyEsp(
  session: PortalSession,
  { allowVisible, onNoLine, onStatus = () => {}, ...options }: GettyLoginOptions,
): Promise<GettyLoginResult> {
  const result = await signIn(session, gettySignInRules(options), {
    allowWindow: allowVisible,
    onNoLine,
    onStage(stage) {
      const text = STAGE_TEXTS[stage];
      if (text) onStatus(text);
    },
  });
  const failed = (status: string, error: string) => {
    log(status);
    onStatus(status);
    return { ok: false as const, error };
  };
  switch (result.outcome) {
    case 'signed-in':
      tellWayIn(result.via, onStatus);
      return { ok: true, via: WAYS_IN[result.via] };
    case 'window-needed':
      return failed(
        'Getty login FAILED — auto-login did not succeed (visible login disabled)',
        'Getty auto-login failed — visible login disabled.',
      );
    case 'stopped':
      return failed('Getty login aborted', 'Getty login aborted.');
    case 'closed':
      return failed(
        'Getty login window closed before login — FAILED',
        'Getty login window closed before login.',
      );
    default:
      return failed('Getty login FAILED', 'ESP login failed.');
  }
}

/**
 * When the login that is stored by now does not get in, the answer waits until the user has signed in or closed the
 * window.
 */
export function testGettyConnection(): Promise<{ success: boolean; error?: string }> {
  const login = { username: '', password: '', ...storedCredentials(), returnUrl: '/contribute/profile' };
  return withSession({ agency: 'getty', flow: 'test-connection' }, async (session) => {
    const result = await loginToGettyEsp(session, login);
    return result.ok ? { success: true } : { success: false, error: result.error };
  });
}

function tellWayIn(via: SignedIn['via'], onStatus: (text: string) => void): void {
  if (via === 'user') log('Manual login complete — URL left /sign-in');
  else if (via === 'unattended') {
    log('Auto-login successful');
    onStatus('Getty login OK ✓ (auto-login)');
  } else {
    log('Already logged in via saved session');
    onStatus('Getty login OK ✓ (saved session)');
  }
}
