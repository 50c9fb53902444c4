/* The browser of a run, which holds the profile's lock from before the opening until after the closing. */
import { isOutage } from '../../../browser/page-steps';
import { openSession, type PortalSession, windowClosed } from '../../../browser/session';
import type { StepReporter } from '../batch-result';
import { log, openUploadsPage } from '../page/uploads-page';
import { PORTAL_URLS } from '../urls';
import { ensureAdobeLoggedIn } from './login';
import { checkAdobeSession, isAtSignIn } from './session-check';

const portalAway = (uploaded: 'Nothing' | 'Nothing more') =>
  new Error(
    `Adobe Stock answers with an error of its own. ${uploaded} was uploaded. Please try again later.`,
  );

interface AdobeOpenBrowserOptions {
  headless?: boolean;
  /** Closes the browser, now or later, so that whatever waits for the page fails at once. */
  signal?: AbortSignal;
  onStep?: StepReporter;
}

/** Signed in and on the uploads page. On a failure the browser is closed first. */
export async function adobeOpenBrowser({
  headless,
  signal,
  onStep,
}: AdobeOpenBrowserOptions): Promise<PortalSession> {
  if (signal?.aborted) throw new Error('Aborted before browser open');
  const mode = headless ? 'headless' : 'visible';
  const session = await openSession({ agency: 'adobe', flow: 'submit', mode, signal });
  try {
    await signInForUploads(session, onStep);
    log('Logged in and on uploads page.');
    return session;
  } catch (error) {
    await session.close();
    throw error;
  }
}

/** Leaves the page on the uploads. Throws what the user is to read. Once the run is `underWay`, no window is opened. */
export async function signInForUploads(
  session: PortalSession,
  onStep?: StepReporter,
  underWay = false,
): Promise<void> {
  onStep?.('navigate', 'Navigating to uploads page…');
  const login = await ensureAdobeLoggedIn(session, {
    targetUrl: PORTAL_URLS.uploads,
    allowVisible: !underWay,
    // Who has nobody to tell of the wait is answered at once.
    onNoLine: onStep && ((text) => onStep('navigate', text)),
    onModeSwitch: () => onStep?.('navigate', 'Login required — opening visible browser…'),
  });
  if (!login.ok)
    throw new Error(underWay && session.gone.aborted ? windowClosed(session.agency) : login.error);
  await openUploadsPage(session.page);
  if (!login.confirmed && (await isOutage(session.page)))
    throw portalAway(underWay ? 'Nothing more' : 'Nothing');
}

/**
 * Between two chunks. Throws what the user is to read when the window, the session or the portal is gone: SFTP needs
 * none of them, and would fill the portal with files that nothing submits and whose names the next run refuses.
 */
export async function returnToUploads(session: PortalSession, onStep: StepReporter): Promise<void> {
  const { agency, page, gone } = session;
  if (gone.aborted) throw new Error(windowClosed(agency));
  // A chunk that ended early has left the page where it stood.
  const isThere = page.url() === PORTAL_URLS.uploads;
  if (isThere && (await checkAdobeSession(page, PORTAL_URLS.portal)).verdict === 'signed-in') return;
  await signInForUploads(session, onStep, true);
}

/** Never throws. A signed-out browser's cookies are not saved: the release list is read on the saved ones. */
export async function adobeCloseBrowser(session: PortalSession): Promise<void> {
  if (!session.gone.aborted && !isAtSignIn(session.page)) await session.saveCookies();
  await session.close();
}
