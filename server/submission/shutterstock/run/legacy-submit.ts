/* The older submit: every photo on the Not submitted page, whoever put it there. It never reads what was taken. */
import { errorText } from '../../../lib/error-text';
import { sleep } from '../../../lib/waits';
import { isLoginPage } from '../../browser/login-page';
import type { PortalSession } from '../../browser/session';
import { waitForUser } from '../../browser/sign-in';
import { log } from '../portal/log';
import { clickAllCheckboxes, openNotSubmittedPage } from '../portal/page/cards';
import {
  clickSubmit,
  debugDumpButtons,
  findSubmitButton,
  handleConfirmDialog,
} from '../portal/page/controls';
import { LOGIN_TIMED_OUT, LOGIN_WAIT, typeLogin } from '../portal/session/sign-in-rules';
import { withOwnBrowser } from '../portal/session/stand-alone';
import { PORTAL_URLS } from '../portal/urls';
import { storedLogin } from '../sign-in';

const AFTER_TICKING_MS = 2000;
const AFTER_CLICK_MS = 3000;
const AFTER_CONFIRM_MS = 5000;

/** The answer of such a submit at each agency. Here nothing is read that could fill the last four. */
const NOTHING_SUBMITTED = {
  success: false,
  imagesFound: 0,
  imagesSubmitted: 0,
  limitReached: false,
  imagesLimited: 0,
  submittedNames: [],
  limitedNames: [],
};

/** The caller holds the profile's lock. Throws only when Chrome does not start. */
export function shutterstockSubmit({ dryRun = true, headless = false } = {}): Promise<object> {
  return withOwnBrowser('legacy-submit', headless ? 'headless' : 'visible', async (session) => {
    const result = { ...NOTHING_SUBMITTED };
    try {
      await reachCards(session);
      result.imagesFound = await clickAllCheckboxes(session.page);
      log(`Clicked ${result.imagesFound} checkboxes`);
      if (result.imagesFound === 0) throw new Error('No checkboxes found on page');
      await submitTicked(session, dryRun);
      return { ...result, success: true, imagesSubmitted: result.imagesFound };
    } catch (error) {
      log(`Error: ${errorText(error)}`);
      return { ...result, error: errorText(error) };
    }
  });
}

async function reachCards(session: PortalSession): Promise<void> {
  const { page } = session;
  log(`Navigating to ${PORTAL_URLS.uploads}`);
  const hasCards = await openNotSubmittedPage(page, false);
  if (isLoginPage(page.url())) {
    if (session.mode === 'headless') throw new Error('Not logged in. Run login first.');
    log('Login required — waiting for manual login...');
    await typeLogin(page, storedLogin());
    if ((await waitForUser(session, LOGIN_WAIT)).outcome !== 'signed-in') throw new Error(LOGIN_TIMED_OUT);
    if (!(await openNotSubmittedPage(page, false))) throw new Error('No asset cards appeared after login');
  } else if (!hasCards) {
    throw new Error('No asset cards appeared within timeout');
  }
  log('Logged in. Asset cards visible.');
}

async function submitTicked({ page }: PortalSession, dryRun: boolean): Promise<void> {
  await sleep(AFTER_TICKING_MS);
  const button = await findSubmitButton(page);
  if (!button) {
    await debugDumpButtons(page);
    throw new Error('Submit button not found');
  }
  log('Submit button found');
  if (dryRun) return log('(DRY RUN) — not clicking submit');
  await clickSubmit(page, button);
  log('Submit clicked');
  await sleep(AFTER_CLICK_MS);
  await handleConfirmDialog(page);
  await sleep(AFTER_CONFIRM_MS);
  log('Submission complete');
}
