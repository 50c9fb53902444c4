/* The browser of one run and its sign-in. The caller holds the profile's lock. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../lib/error-text';
import { within } from '../../../lib/waits';
import { openSession, type PortalSession } from '../../browser/session';
import { type AwaitingRead, readAwaitingList } from '../portal/awaiting-read';
import { holdBack } from '../portal/batch-files';
import { type BatchSubmitResult, isShutterLoginRequired } from '../portal/batch-result';
import type { MediaType } from '../portal/media';
import { type NotSubmittedPageRead, readNotSubmittedPage } from '../portal/page/cards';
import { makePageRead, resolveSubmitOutcome, type SubmitOutcome } from '../portal/submit/outcome-fetch';
import { ensureShutterstockLoggedIn, shutterstockSession } from '../sign-in';
import { isStoredMediaId } from './records/chunk-commit';
import { shutterstockSubmitByNames } from './submit/submit-by-names';
import type { SubmitOptions, Uninterrupted } from './submit/submit-options';

const PRE_UPLOAD_LINE =
  'Shutterstock needs you to log in. A login window is open — please log in within 5 minutes. This batch uploads after you log in.';
const MID_BATCH_LINE =
  'Shutterstock logged you out during this batch. A login window is open — please log in within 5 minutes so the files already uploaded can be submitted.';

/** How long a stop waits to learn what came of a Submit that was already clicked. */
const READ_BACK_GRACE_MS = 30_000;

interface GateOptions {
  headless: boolean;
  signal: AbortSignal;
  onStatus(line: string): void;
  loginTimeoutMs?: number;
}

export type LoginCheck =
  { ok: true } | { ok: false; stopped: true } | { ok: false; stopped?: false; error: string };

export interface GatedBatch {
  result: BatchSubmitResult;
  stopped?: boolean;
  /** The login was lost after the upload and not regained. Nothing was submitted. */
  stranded?: { error: string };
}

export interface SubmitGate {
  beforeUpload(counts: { reachedSoFar: number; filesFromHereOn: number }): Promise<LoginCheck>;
  /** With at most one login window, and then the same batch once more. */
  submitBatch(names: string[], options: SubmitOptions, laterFiles: number): Promise<GatedBatch>;
  /** No read throws, and one that cannot be made is incomplete. */
  readAwaiting(mediaType: MediaType): Promise<AwaitingRead>;
  readNotSubmittedNames(mediaType: MediaType): Promise<NotSubmittedPageRead>;
  /** One look at the review lists. `since` is by the portal's clock. */
  readOutcome(mediaType: MediaType, targets: string[], since: string): Promise<SubmitOutcome>;
  close(): Promise<void>;
}

/** Chrome starts with the first sign-in check, so a run that ends before its first chunk never opens it. */
export function createShutterstockSubmitGate(options: GateOptions): SubmitGate {
  const { headless, signal, onStatus, loginTimeoutMs } = options;
  let session: PortalSession | undefined;
  let reachedBeforeBatch = 0;
  let underWay: Promise<unknown> = Promise.resolve();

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
      return (
        await ensureShutterstockLoggedIn(session, { loginTimeoutMs, onLoginWindow: () => onStatus(line) })
      ).ok;
    } catch (error) {
      if (signal.aborted) return false;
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
      const submit = () => shutterstockSubmitByNames(names, { ...batch, page: livePage(), uninterrupted });
      let result = await submit();
      if (isShutterLoginRequired(result) && !signal.aborted) {
        if ((await confirmSession(MID_BATCH_LINE)) && !signal.aborted) result = await submit();
      }
      if (!isShutterLoginRequired(result)) return { result };
      if (signal.aborted) return { result, stopped: true };

      const { reachedNames } = batch;
      const error =
        reachedNames.length > 0
          ? strandedMessage(reachedNames.length, laterFiles)
          : notCompletedMessage(reachedBeforeBatch, names.length + laterFiles);
      holdBack(result.files, reachedNames, { kind: 'not-submitted' });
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

    readOutcome: (mediaType, targets, batchStartedAt) =>
      read<SubmitOutcome>(
        (page) =>
          resolveSubmitOutcome({
            mediaType,
            targets,
            acceptedTargets: [],
            batchStartedAt,
            read: makePageRead(page),
            isStoredId: isStoredMediaId,
            signal,
          }),
        (reason) => ({ kind: 'unavailable', reason, resolved: new Map(), reads: 0 }),
      ),

    async close() {
      signal.removeEventListener('abort', onStop);
      await session?.close();
      session = undefined;
    },
  };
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
