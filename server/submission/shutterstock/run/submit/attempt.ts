/* One try at submitting exactly these files. Only the awaiting list says what was taken: it has no language. */
import type { ElementHandle, Page } from 'puppeteer-core';
import { sleep } from '../../../../lib/waits';
import { isLoginPage } from '../../../browser/login-page';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { recordAgencyPage } from '../../../recorder/recorder';
import { LAST_PAGE } from '../../../recorder/steps';
import {
  type BatchFiles,
  change,
  hasNamesake,
  holdBack,
  inState,
  namesWhere,
} from '../../portal/batch-files';
import { type IngestedIndex, readIngestedIndex } from '../../portal/leftovers/accepted';
import { log } from '../../portal/log';
import {
  getOverLimitFilenames,
  type TrimScope,
  trimOverLimitKeywords,
} from '../../portal/metadata/trim-keywords';
import { clickMatchingCheckboxes, openNotSubmittedPage } from '../../portal/page/cards';
import { clickSubmit, findSubmitButton, handleConfirmDialog } from '../../portal/page/controls';
import {
  drainNotifications,
  isSubmissionLimitText,
  parseSubmittedCount,
  readLimitObservation,
  watchForLimit,
} from '../../portal/page/notifications';
import { recordShutterstockNotification } from '../../portal/recording-step';
import { SESSION_LOST } from '../../portal/submit/outcome-fetch';
import type { AttemptAnswer } from './fill-search';
import { batchStartAtPortal, mediaNoun, type SubmitOptions, type Uninterrupted } from './submit-options';

const AFTER_TICKING_MS = 2000;
const AFTER_CLICK_MS = 3000;
/** With the pause before it, a portal has 11 s to act on a click before its silence counts as a refusal. */
const SECOND_READ_MS = 8000;
const NO_SUBMIT_BUTTON =
  "Shutterstock's page showed no Submit button. If your browser shows one there, switch Auto Submit off and send these files again: they then wait there for you to submit them.";

export interface Attempting extends SubmitOptions {
  page: Page;
  uninterrupted: Uninterrupted;
  trimScope: TrimScope;
  serverOffsetMs: number | null;
  /** By name, the card of this upload, where it is known. */
  ownRecordIds: Map<string, string>;
  /** Each attempt enters here what it learns of a file, at once: it holds whatever ends the batch. */
  files: BatchFiles;
}

/** What the attempts of one batch have learned of the portal. */
export interface Findings {
  attemptNo: number;
  /** The first list that was read before a click. */
  baseline: IngestedIndex | null;
  /** The list after the last click, which serves as the one before the next. */
  carried: IngestedIndex | null;
  verificationFailed: boolean;
  limitSeen: boolean;
  /** What the cards show that the last attempt did not tick. */
  others: string[];
  portalRefusalText?: string;
  error?: string;
}

export function noFindings(): Findings {
  return {
    attemptNo: 0,
    baseline: null,
    carried: null,
    verificationFailed: false,
    limitSeen: false,
    others: [],
  };
}

export async function attemptSubmit(
  batch: Attempting,
  found: Findings,
  asked: string[],
): Promise<AttemptAnswer> {
  const { page, isVideo, files, onStep, signal } = batch;
  const nothing = { accepted: [], limitHit: false };
  // The form has no cards, so every file would pass for refused.
  if (isLoginPage(page.url())) throw new Error(SESSION_LOST);
  found.attemptNo += 1;
  let names = withoutNamesakes(files, asked);
  if (names.length > 0 && found.attemptNo > 1) names = await withinKeywordCap(batch, found, names);
  if (names.length === 0) return nothing;
  const keys = new Set(names.map(shutterstockNameKey));
  for (const name of names) if (files.get(name)?.state === 'waiting') change(files, name, { state: 'tried' });

  const before = found.carried ?? (await readIngestedIndex(page, isVideo));
  found.carried = null;
  found.baseline ??= before;
  // They have no card to tick. Left pending, each would pass for a refusal until the search gives up.
  const late = captureGone(batch, inState(files, 'unconfirmed'), found.baseline, before);
  if (late.length > 0) return { accepted: late, limitHit: false };

  onStep('select-batch', `Selecting ${names.length} ${mediaNoun(isVideo)}…`);
  // Such as news that speak of the limit.
  await drainNotifications(page);
  const doubled: string[] = [];
  const { ticked: clicked, others } = await clickMatchingCheckboxes(page, keys, {
    onSkipped: (skipped) => doubled.push(...skipped),
  });
  const onTwoCards = names.filter((name) => doubled.includes(shutterstockNameKey(name)));
  holdBack(files, onTwoCards, { kind: 'same-name-on-portal' });
  for (const name of onTwoCards) log(`not selected — ${name} is shown on two cards`);
  log(`Matched and clicked ${clicked}/${names.length} checkboxes`);
  if (clicked === 0) return nothing;
  found.others = others;

  await sleep(AFTER_TICKING_MS);
  onStep('find-submit', 'Looking for submit button…');
  const ticked = withoutNamesakes(files, names);
  const button = await findSubmitButton(page, others);
  found.error = button ? undefined : NO_SUBMIT_BUTTON;
  if (!button) {
    await recordAgencyPage(page, { agency: 'shutterstock', step: LAST_PAGE });
    // A click toggles, so the next attempt would untick its own files and submit the others.
    await openNotSubmittedPage(page, isVideo);
    return nothing;
  }

  signal.throwIfAborted();
  onStep('submit', `Submitting ${clicked} ${mediaNoun(isVideo)}…`);
  // A click cannot be taken back. Were its result not read, the files would be sent a second time.
  const answer = await batch.uninterrupted(async () => {
    const isLimitReached = watchForLimit(page);
    await submitTicked(batch, found, ticked, button);
    const accepted = await readBack(batch, found, ticked, before);
    return { accepted, limitHit: await hearAnswer(batch, found, ticked, isLimitReached()) };
  });
  // Only now: a page that fails to load can ask the portal nothing.
  if (!signal.aborted) await openNotSubmittedPage(page, isVideo);
  return answer;
}

/**
 * After the last attempt. A file that the portal took while its list lagged looks refused: it would be called failed,
 * and be sent again. So a refusal without a notice stands only if the card is still there.
 */
export async function doubtSilentRefusals(batch: Attempting): Promise<void> {
  const { page, isVideo, files, signal } = batch;
  const refused = namesWhere(files, ({ state, doubt }) => state === 'tried' && doubt !== undefined);
  if (refused.length === 0) return;
  const index = signal.aborted ? null : await readIngestedIndex(page, isVideo);
  for (const name of refused) {
    const isThere = cardsOf(batch, name, index).length > 0 && files.get(name)?.doubt !== 'announced';
    if (!isThere) change(files, name, { state: 'unconfirmed' });
  }
}

function withoutNamesakes(files: BatchFiles, names: string[]): string[] {
  return namesWhere(files, (file, name) => names.includes(name) && !hasNamesake(file));
}

/** Keywords can grow on the portal, and one file over the cap has the selection refused without a word. */
async function withinKeywordCap(batch: Attempting, found: Findings, names: string[]): Promise<string[]> {
  const { page, isVideo, files, onStep, trimScope } = batch;
  const attempt = `attempt ${found.attemptNo}`;
  onStep('trim-keywords', 'Re-trimming keywords before the next attempt…');
  const { trimmed } = await trimOverLimitKeywords(page, isVideo, onStep, trimScope);
  if (trimmed > 0) log(`re-trim before ${attempt}: ${trimmed} file(s) trimmed`);

  const overCap = await getOverLimitFilenames(page, isVideo, trimScope);
  const overKeys = new Set([...overCap].map(shutterstockNameKey));
  const over = names.filter((name) => overKeys.has(shutterstockNameKey(name)));
  holdBack(files, over, { kind: 'over-keyword-cap' });
  if (over.length === names.length) log(`${attempt}: every candidate is still over 50 keywords — skipping`);
  else if (over.length > 0) log(`${attempt}: excluded ${over.length} file(s) still over 50 keywords`);
  return names.filter((name) => !over.includes(name));
}

async function submitTicked(batch: Attempting, found: Findings, names: string[], button: ElementHandle) {
  const { page, files, onStep } = batch;
  batch.beforeClick(names, batchStartAtPortal(batch));
  for (const name of names) change(files, name, { state: 'unconfirmed' });
  await clickSubmit(page, button);
  await sleep(AFTER_CLICK_MS);
  onStep('confirm', 'Handling confirmation dialog…');
  await handleConfirmDialog(page, found.others);
  await sleep(AFTER_CLICK_MS);
  await recordAgencyPage(page, { agency: 'shutterstock', step: LAST_PAGE });
}

/**
 * Answers whether the portal told of its limit. To be asked after the last look, for a question that came late has its
 * answer only then, and before any navigation, which takes the toasts away.
 */
async function hearAnswer(batch: Attempting, found: Findings, names: string[], isLimitReached: boolean) {
  const { page, isVideo, files, onStep } = batch;
  const seen = await readLimitObservation(page, isVideo);
  for (const toast of seen.notifications) {
    log(`portal notification [${toast.severity}] ${toast.text}`);
    recordShutterstockNotification(toast);
    if (!isSubmissionLimitText(toast.text) && parseSubmittedCount(toast.text) === null) {
      found.portalRefusalText = toast.text;
    }
  }
  if (!isLimitReached && !seen.hit) {
    const isAnnounced = seen.notifications.some(({ text }) => parseSubmittedCount(text) !== null);
    for (const name of names)
      change(files, name, { doubt: isAnnounced ? 'announced' : (files.get(name)?.doubt ?? 'silent') });
    return false;
  }
  log(`portal reports the ${seen.mediaType} submission limit at batch size ${names.length}`);
  onStep('submit', `Shutterstock reports the ${seen.mediaType} submission limit is reached.`);
  found.limitSeen = true;
  return true;
}

/**
 * Those of the names whose card the one list held and the other lacks: the user may make another of the name meanwhile.
 * A list that was not read proves nothing.
 */
function captureGone(
  batch: Attempting,
  names: string[],
  before: IngestedIndex | null,
  after: IngestedIndex | null,
) {
  return names.filter((name) => {
    const recordIds = cardsOf(batch, name, before);
    const left = cardsOf(batch, name, after);
    const isGone = after && recordIds.length > 0 && !recordIds.some((id) => left.includes(id));
    if (isGone) change(batch.files, name, { state: 'submitted', recordIds });
    return isGone;
  });
}

/** Its own, or all of its name where that is not known. */
function cardsOf({ ownRecordIds }: Attempting, name: string, index: IngestedIndex | null): string[] {
  const own = ownRecordIds.get(name);
  const ids = index?.get(shutterstockNameKey(name))?.map(({ id }) => id) ?? [];
  return own ? ids.filter((id) => id === own) : ids;
}

/** The names that left the awaiting list. */
async function readBack(batch: Attempting, found: Findings, names: string[], before: IngestedIndex | null) {
  const { page, isVideo, files, onStep } = batch;
  const accepted = () => names.filter((name) => files.get(name)?.state === 'submitted');
  const look = async () => {
    const index = await readIngestedIndex(page, isVideo);
    captureGone(batch, names, before, index);
    return index;
  };

  onStep('wait-cards', 'Verifying submission…');
  let after = await look();
  if (before && accepted().length < names.length) {
    const left = accepted().length === 0 ? 'no file' : 'not every file';
    log(`${left} left the awaiting-submission set — waiting for the server to finish processing…`);
    // Its question may have come late.
    if (after && accepted().length === 0) await handleConfirmDialog(page, found.others).catch(() => {});
    await sleep(SECOND_READ_MS);
    after = await look();
  }

  if (before && after) {
    for (const name of inState(files, 'unconfirmed'))
      if (cardsOf(batch, name, after).length > 0) change(files, name, { state: 'tried' });
    found.carried = after;
    log(`status read: ${accepted().length}/${names.length} file(s) left the awaiting-submission set`);
  } else {
    found.verificationFailed = true;
    const unknown = names.length - accepted().length;
    log(`verification failed — status read unavailable; treating ${unknown} file(s) as unknown`);
  }
  return accepted();
}
