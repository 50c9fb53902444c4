/* The browser of one run and its sign-in. The caller holds the profile's lock. */
import { once } from 'node:events';
import type { Browser, Page } from 'puppeteer-core';
import { errorText } from '../../../lib/error-text';
import { within } from '../../../lib/waits';
import { LoginRequiredError } from '../../browser/page-reads';
import { closedWindowText, isGoneSoon, openSession, type PortalSession } from '../../browser/session';
import { acceptedIds } from '../../core/same-name/portal-session-memory';
import { findApproved } from '../approved-look';
import { type AwaitingRead, readAwaitingList } from '../portal/awaiting-read';
import { holdBack, isUnsent, namesWhere } from '../portal/batch-files';
import {
  type BatchSubmitResult,
  isShutterLoginRequired,
  SHUTTER_LOGIN_REQUIRED_ERROR,
} from '../portal/batch-result';
import { deleteStuckFiles } from '../portal/leftovers/stuck-cleanup';
import { log } from '../portal/log';
import type { MediaType } from '../portal/media';
import { type NotSubmittedPageRead, readNotSubmittedPage } from '../portal/page/cards';
import { ensureShutterstockSession } from '../portal/session/sign-in-rules';
import type { SubmitOutcome } from '../portal/submit/outcome-fetch';
import { type ReviewLook, reviewLookOn } from '../review-look';
import type { ListedNote } from '../sent-notes';
import { ensureShutterstockLoggedIn, shutterstockSession } from '../sign-in';
import { SHUTTER_AGENCY } from './chunk/arrival-notes';
import { cardOf } from './records/earlier-fate';
import { shutterstockSubmitByNames } from './submit/submit-by-names';
import { ABORTED, type SubmitOptions, type Uninterrupted } from './submit/submit-options';

const PRE_UPLOAD_LINE =
  'Shutterstock needs you to log in. A login window is open — please log in within 5 minutes. This batch uploads after you log in.';
const MID_BATCH_LINE =
  'Shutterstock logged you out during this batch. A login window is open — please log in within 5 minutes so the files already uploaded can be submitted.';

/** How long a stop waits to learn what came of a Submit that was already clicked. */
const READ_BACK_GRACE_MS = 30_000;

/** On macOS Chrome outlives its last window. */
const CHROME_END_MS = 5000;

interface GateOptions {
  headless: boolean;
  signal: AbortSignal;
  onStatus(line: string): void;
}

export type LoginCheck =
  { ok: true } | { ok: false; stopped: true } | { ok: false; stopped?: false; error: string };

export interface GatedBatch {
  result: BatchSubmitResult;
  /** After the upload the login or the window was lost, and not regained. Nothing was submitted. */
  stranded?: { error: string };
}

export interface SubmitGate {
  beforeUpload(counts: { reachedSoFar: number; filesFromHereOn: number }): Promise<LoginCheck>;
  /** With at most one login window and one new browser, after each of which the same batch is tried once more. */
  submitBatch(names: string[], options: SubmitOptions, laterFiles: number): Promise<GatedBatch>;
  /** No read throws, and one that cannot be made is incomplete. */
  readAwaiting(mediaType: MediaType): Promise<AwaitingRead>;
  readNotSubmittedNames(mediaType: MediaType): Promise<NotSubmittedPageRead>;
  readOutcome: ReviewLook;
  /** Those of the names that were approved since an instant of the portal's clock. */
  readApproved(
    mediaType: MediaType,
    names: readonly string[],
    since: string,
  ): Promise<Pick<SubmitOutcome, 'kind' | 'resolved'>>;
  /** Deletes the cards that are proven to be copies of these files. Gives those that are gone. */
  removeCopies(mediaType: MediaType, copies: readonly ListedNote[]): Promise<ListedNote[]>;
  close(): Promise<void>;
}

/** Chrome starts with the first sign-in check, so a run that ends before its first chunk never opens it. */
export function createShutterstockSubmitGate(options: GateOptions): SubmitGate {
  const { headless, signal, onStatus } = options;
  let session: PortalSession | undefined;
  let reachedBeforeBatch = 0;
  let underWay: Promise<unknown> = Promise.resolve();
  let hasReopened = false;

  const uninterrupted: Uninterrupted = (work) => {
    const done = work();
    underWay = done.catch(() => {});
    return done;
  };
  const onStop = () => within(READ_BACK_GRACE_MS, underWay).then(() => session?.close());
  signal.addEventListener('abort', onStop, { once: true });

  async function confirmSession(line: string): Promise<boolean> {
    try {
      const mode = headless ? 'headless' : 'visible';
      session ??= await openSession({
        ...shutterstockSession({ flow: 'submit', mode, signal }),
        staysOpenOnStop: true,
      });
      signal.throwIfAborted();
      const onLoginWindow = () => onStatus(line);
      if ((await ensureShutterstockLoggedIn(session, { onNoLine: onStatus, onLoginWindow })).ok) return true;
    } catch (error) {
      if (!signal.aborted && !(session && (await isGoneSoon(session)))) throw error;
    }
    return (await reopen()) === 'signed-in';
  }

  /**
   * Who has signed in may take the window for done with, and close it. So a run gets one new browser. Nothing when the
   * browser is still there, or was the second.
   */
  async function reopen(): Promise<'signed-in' | 'signed-out' | undefined> {
    if (hasReopened || signal.aborted || !session || !(await isGoneSoon(session))) return undefined;
    hasReopened = true;
    log('the browser was closed — going on in a new one');
    try {
      await hasEnded(session.browser);
      await session.relaunch(headless ? 'headless' : 'visible');
      await ensureShutterstockSession(session.page);
      return 'signed-in';
    } catch (error) {
      if (signal.aborted || error instanceof LoginRequiredError || (await isGoneSoon(session)))
        return 'signed-out';
      throw error;
    }
  }

  function livePage(): Page {
    if (!session) throw new Error('no Shutterstock session yet');
    return session.page;
  }

  async function read<Read>(work: (page: Page) => Promise<Read>, incomplete: (reason: string) => Read) {
    try {
      return signal.aborted ? incomplete('the run was stopped') : await work(livePage());
    } catch (error) {
      return incomplete(errorText(error));
    }
  }

  return {
    async beforeUpload({ reachedSoFar, filesFromHereOn }) {
      reachedBeforeBatch = reachedSoFar;
      const ok = await confirmSession(PRE_UPLOAD_LINE);
      if (signal.aborted) return { ok: false, stopped: true };
      return ok ? { ok } : { ok, error: notCompletedMessage(reachedSoFar, filesFromHereOn) };
    },

    async submitBatch(names, batch, laterFiles) {
      let hasClicked = false;
      const beforeClick: SubmitOptions['beforeClick'] = (...click) => {
        hasClicked = true;
        batch.beforeClick(...click);
      };
      const submit = () =>
        shutterstockSubmitByNames(names, { ...batch, beforeClick, page: livePage(), uninterrupted });

      let result = await submit();
      if (isShutterLoginRequired(result) && !signal.aborted) {
        if ((await confirmSession(MID_BATCH_LINE)) && !signal.aborted) result = await submit();
      }
      const newBrowser = result.success || hasClicked ? undefined : await reopen();
      if (newBrowser === 'signed-in') result = await submit();
      if (newBrowser === 'signed-out') result.error = SHUTTER_LOGIN_REQUIRED_ERROR;

      const { reachedNames } = batch;
      const waiting = namesWhere(
        result.files,
        (file, name) => isUnsent(file) && !file.reason && reachedNames.includes(name),
      );
      const isSignedOut = isShutterLoginRequired(result);
      if (signal.aborted || !session) {
        holdBack(result.files, waiting, { kind: 'not-submitted' });
        return { result: isSignedOut ? { ...result, error: ABORTED } : result };
      }
      const closed = await closedWindowText(session, result.error);
      if (closed) result.error = closed;
      if (hasClicked || !(isSignedOut || closed)) return { result };

      holdBack(result.files, waiting, { kind: 'not-submitted' });
      if (closed) return { result, stranded: { error: closed } };
      const error =
        reachedNames.length > 0
          ? strandedMessage(reachedNames.length, laterFiles)
          : notCompletedMessage(reachedBeforeBatch, names.length + laterFiles);
      return { result, stranded: { error } };
    },

    readAwaiting: (mediaType) =>
      read<AwaitingRead>(
        (page) => readAwaitingList(page, mediaType),
        (reason) => ({ complete: false, records: [], reason, serverOffsetMs: null, pages: 0 }),
      ),

    readNotSubmittedNames: (mediaType) =>
      read<NotSubmittedPageRead>(
        (page) => readNotSubmittedPage(page, mediaType === 'video'),
        (reason) => ({ complete: false, names: [], reason }),
      ),

    readOutcome: (...question) =>
      read<SubmitOutcome>(
        (page) => reviewLookOn(page, signal)(...question),
        (reason) => ({ kind: 'unavailable', reason, resolved: new Map(), reads: 0 }),
      ),

    readApproved: (mediaType, names, since) =>
      read<Pick<SubmitOutcome, 'kind' | 'resolved'>>(
        async (page) => ({
          kind: 'ok',
          resolved: await findApproved(page, { mediaType, names, since, signal }),
        }),
        (reason) => {
          log(`the approved files could not be read: ${reason}`);
          return { kind: 'unavailable', resolved: new Map() };
        },
      ),

    removeCopies: (mediaType, copies) =>
      read<ListedNote[]>(
        async (page) => {
          const names = copies.map(({ filename }) => filename);
          const { removed } = await deleteStuckFiles(page, names, mediaType === 'video', undefined, {
            acceptedIds: acceptedIds(SHUTTER_AGENCY),
            signal,
            isOwn: (name, cards) =>
              copies.some((copy) => copy.filename === name && cardOf(copy, cards) === 'own'),
          });
          return copies.filter(({ filename }) => removed.includes(filename));
        },
        () => [],
      ),

    async close() {
      signal.removeEventListener('abort', onStop);
      await session?.close();
      session = undefined;
    },
  };
}

/** Only as it ends does Chrome write a new sign-in into its profile. Closed by us meanwhile, it would be killed. */
async function hasEnded(browser: Browser): Promise<void> {
  const chrome = browser.process();
  if (chrome && chrome.exitCode === null && chrome.signalCode === null)
    await within(CHROME_END_MS, once(chrome, 'exit'));
}

function notCompletedMessage(reachedSoFar: number, filesFromHereOn: number): string {
  return reachedSoFar === 0
    ? 'Shutterstock login not completed. Nothing was uploaded. Log in to Shutterstock, then submit again.'
    : `Shutterstock login not completed. ${filesFromHereOn} file(s) were not uploaded. Log in to Shutterstock, then submit them again.`;
}

function strandedMessage(waiting: number, laterFiles: number): string {
  const later = laterFiles > 0 ? ` ${laterFiles} more file(s) were not uploaded: submit them again.` : '';
  return `Shutterstock logged you out and the login was not completed. ${waiting} uploaded file(s) are waiting on Shutterstock's "Not submitted" page: delete them there, then use Re-Submit in CVO.${later}`;
}
