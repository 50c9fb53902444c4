import type { Dialog, Page } from 'puppeteer-core';
import { jsClick, waitUntil } from '../../browser/page-steps';
import { type Emit, emitBrowser } from '../../core/run-voice';
import { log } from './log';
import { POND5_SEL } from './selectors';
import { assertPond5Session, obstacleIn, readPond5LoginDomState } from './session-check';

const POND5_ACTION_SELECT = 'select[name="idactionsel"]';
const POND5_ACTION_SUBMIT_VALUE = 'sendtocurator';
const POND5_EXECUTE_BUTTON = 'input[name="submit"]';
const ACTIONS_TIMEOUT_MS = 5000;
const SUBMIT_TIMEOUT_MS = 120_000;

/** Sends what is ticked in the page that shows to Pond5's review. Gives how many clips that were: 0 if none left. */
export async function submitSelectedClips(page: Page, emit: Emit, signal?: AbortSignal): Promise<number> {
  if (signal?.aborted) return 0;
  const say = (message: string) => emitBrowser(emit, message, 'select-batch');
  await assertPond5Session(page);
  // It may come a moment after the tick.
  await waitUntil(() => page.$(POND5_ACTION_SELECT), {
    timeout: ACTIONS_TIMEOUT_MS,
    label: 'ACTIONS',
    signal,
  });
  if (!(await page.$(POND5_ACTION_SELECT)) || !(await page.$(POND5_EXECUTE_BUTTON))) {
    say('Pond5 ACTIONS/Execute control not found — submit skipped');
    return 0;
  }
  await page.select(POND5_ACTION_SELECT, POND5_ACTION_SUBMIT_VALUE);

  // Another listing page or a security check may have taken the ticks since they were made.
  const ticked = await page.$$eval(`${POND5_SEL.clipCheckbox}:checked`, (boxes) => boxes.length);
  if (ticked === 0) {
    say('No clip is ticked on this Pond5 page — submit skipped');
    return 0;
  }
  log().info(`submit: ACTIONS=Submit (${POND5_ACTION_SUBMIT_VALUE}) → Execute`);
  say('Submitting selected clips to the Pond5 curator…');
  if (!(await execute(page, signal))) return 0;

  // Any other page may be Pond5's answer.
  if (!obstacleIn(await readPond5LoginDomState(page))) return ticked;
  say('Pond5 answered the submit with a sign-in or a security check — check the clips on Pond5');
  return 0;
}

async function execute(page: Page, signal?: AbortSignal): Promise<boolean> {
  const accept = (dialog: Dialog) => void dialog.accept().catch(() => {});
  page.on('dialog', accept);
  try {
    const [answer, isClicked] = await Promise.all([
      page.waitForNavigation({ waitUntil: 'domcontentloaded', timeout: SUBMIT_TIMEOUT_MS }).then(
        (response) => ((response?.status() ?? 200) < 400 ? 'page' : 'error-page'),
        () => undefined,
      ),
      // A pointer would hit whatever covers the button, and call that a click.
      jsClick(page, POND5_EXECUTE_BUTTON).catch(() => false),
    ]);
    return answer ? answer === 'page' : isClicked && !signal?.aborted;
  } finally {
    page.off('dialog', accept);
  }
}
