/* Leads the user to the place where the portal shows the SFTP login. Corvalo does not read it. */
import { errorText } from '../../../../lib/error-text';
import { debugError, debugLog } from '../../../../lib/logger/debug-log';
import { pollUntil, sleep } from '../../../../lib/waits';
import { safeGoto } from '../../../browser/navigation';
import type { DomElement } from '../../../browser/page-dom';
import { type PortalSession, withPortal } from '../../../browser/session';
import { ADOBE_PAGE_SHELL_SELECTOR, PORTAL_URLS } from '../urls';
import { ensureAdobeLoggedIn } from './login';

declare const document: {
  querySelector(selector: string): { setAttribute(name: string, value: string): void } | null;
  querySelectorAll(selector: string): Iterable<DomElement>;
};

const SFTP_UPLOAD_URL = `${PORTAL_URLS.uploads}?upload=1`;
/** Every other use of the profile waits for this window, also when the user has forgotten it. */
const BROWSER_CLOSED_HARD_CAP_MS = 30 * 60_000;
const SETTLE_MS = 2000;
const MODAL_POLL = { everyMs: 500, timeoutMs: 300_000 };

const TAG = 'AdobeStock';
const log = (step: string) => debugLog(TAG, `open-sftp-panel: ${step}`);

/** Settles as soon as the signed-in page is open. The window and the profile's lock outlast it. */
export function openSftpPanel(): Promise<void> {
  return new Promise((opened, failed) => {
    withPortal({ agency: 'adobe', flow: 'show-sftp-info', mode: 'visible' }, async (session) => {
      log('profile lock acquired');
      log('browser launched (visible)');
      await reachUploads(session);
      void startModalFtpPoll(session);
      await session.waitingForUser(() => {
        log('lock signaled waiting-for-input');
        opened();
        return sleep(BROWSER_CLOSED_HARD_CAP_MS, session.gone);
      });
    }).catch((error) => {
      debugError(TAG, `open-sftp-panel error: ${errorText(error)}`);
      failed(error);
    });
  });
}

async function reachUploads(session: PortalSession): Promise<void> {
  const login = await ensureAdobeLoggedIn(session, { targetUrl: SFTP_UPLOAD_URL });
  if (!login.ok) {
    debugError(TAG, `open-sftp-panel: ensureAdobeLoggedIn → failed: ${login.error}`);
    throw new Error(login.error);
  }
  log('ensureAdobeLoggedIn → ok');
  // A sign-in may end on another page.
  await safeGoto(session.page, SFTP_UPLOAD_URL, {
    waitForSelector: ADOBE_PAGE_SHELL_SELECTOR,
    selectorGraceMs: 0,
  });
  log('safeGoto upload URL ok');
  await sleep(SETTLE_MS, session.gone);
}

/** The portal may draw the panel late, or never. A look fails while the page navigates. */
function startModalFtpPoll({ page, gone }: PortalSession): Promise<unknown> {
  return pollUntil(() => page.evaluate(showPanel).catch(() => false), { ...MODAL_POLL, signal: gone });
}

/** Runs in the page. Whether the panel is shown now. */
function showPanel(): boolean {
  const panel = document.querySelector('.modal--ftp');
  if (panel) {
    panel.setAttribute('data-state', 'show');
    return true;
  }
  [...document.querySelectorAll('a, button, [role="button"]')]
    .find(
      (control) =>
        /learn more|^s?ftp$|ftp credentials/i.test(control.textContent.trim()) ||
        /ftp/i.test(control.getAttribute('aria-label') ?? ''),
    )
    ?.click();
  return false;
}
