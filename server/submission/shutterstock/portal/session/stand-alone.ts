/* Two errands with a browser of their own, on the cookies that Chrome keeps. The caller holds the profile's lock. */
import type { BrowserLockFlow } from '../../../../../common/agencies/browser';
import type { LaunchMode } from '../../../browser/chrome/command';
import { isLoginPage } from '../../../browser/login-page';
import { type PortalSession, withSession } from '../../../browser/session';
import { waitForUser } from '../../../browser/sign-in';
import { log } from '../log';
import { openNotSubmittedPage, readRenderedCards } from '../page/cards';
import { PORTAL_URLS } from '../urls';
import { saveShutterstockCookies } from './cookies';
import { LOGIN_TIMED_OUT, LOGIN_WAIT, type Login, typeLogin } from './sign-in-rules';

interface LoginAnswer {
  ok: boolean;
  /** A hidden browser found no sign-in; a visible one can tell for sure. */
  needsLogin?: boolean;
  alreadyLoggedIn?: boolean;
  error?: string;
}

interface ListedCard {
  index: number;
  originalName: string;
  selected: boolean;
}

export function shutterstockLogin({
  mode = 'visible',
  ...login
}: Login & { mode?: LaunchMode } = {}): Promise<LoginAnswer> {
  return withOwnBrowser('login', mode, async (session) => {
    const { page } = session;
    log(`Navigating to ${PORTAL_URLS.uploads} (mode=${mode})`);
    const hasCards = await openNotSubmittedPage(page, false);
    if (isLoginPage(page.url())) {
      if (mode === 'visible') return letUserSignIn(session, login);
      log('Headless probe: login required — bailing');
      return { ok: false, needsLogin: true, error: 'Not logged in' };
    }
    if (!hasCards && mode === 'headless') {
      log('Headless probe: no asset card — treating as needs-login');
      return { ok: false, needsLogin: true, error: 'Portal session not detected' };
    }
    log('Already logged in — session is valid');
    await saveShutterstockCookies(page);
    return { ok: true, alreadyLoggedIn: true };
  });
}

/** The photos on the Not submitted page. None when the portal is not signed in. */
export function shutterstockListImages(headless = true): Promise<ListedCard[]> {
  return withOwnBrowser('list-images', headless ? 'headless' : 'visible', async ({ page }) => {
    log(`Navigating to ${PORTAL_URLS.uploads}`);
    const hasCards = await openNotSubmittedPage(page, false);
    const isSignedOut = isLoginPage(page.url());
    if (isSignedOut || !hasCards) {
      log(isSignedOut ? 'Not logged in. Run login first.' : 'No asset cards appeared within timeout');
      return [];
    }
    log('Scanning page for images...');
    const cards = await readRenderedCards(page);
    log(`Found ${cards.length} images`);
    return cards.map(({ name, selected }, index) => ({
      index,
      originalName: name || `Image ${index}`,
      selected,
    }));
  });
}

export function withOwnBrowser<Result>(
  flow: BrowserLockFlow,
  mode: LaunchMode,
  body: (session: PortalSession) => Promise<Result>,
): Promise<Result> {
  return withSession({ agency: 'shutterstock', flow, mode, restore: async () => {} }, body);
}

async function letUserSignIn(session: PortalSession, login: Login): Promise<LoginAnswer> {
  log('Login page detected — auto-filling credentials...');
  await typeLogin(session.page, login);
  log('Solve CAPTCHA if prompted, then click Log In.');
  log('Waiting for login (5 min timeout)...');
  if ((await waitForUser(session, LOGIN_WAIT)).outcome !== 'signed-in') {
    log(LOGIN_TIMED_OUT);
    return { ok: false, error: 'Login timed out — please try again.' };
  }
  log('Login successful — session saved to profile and cookies.json');
  return { ok: true };
}
