/* For the agencies whose verdicts are read from inside a signed-in page. The caller holds the profile's lock. */
import type { Page } from 'puppeteer-core';
import type { Verdict } from '../../../../common/agencies/approvals';
import type { BrowserLockFlow } from '../../../../common/agencies/browser';
import { createSlotPool } from '../../../../common/slot-pool';
import { HttpFailure } from '../../../lib/http-client';
import { debugLog } from '../../../lib/logger/debug-log';
import { sleep } from '../../../lib/waits';
import { getSetting } from '../../../services/storage/settings';
import { LoginRequiredError } from '../../browser/page-reads';
import { type PortalAnswer, type PortalRequest, requestFromPage } from '../../browser/portal-request';
import { openSession, type PortalSession, type SessionOptions } from '../../browser/session';
import type {
  CheckRun,
  RefreshConnection,
  StatusRefresher,
  VerdictReaders,
} from '../../core/verdict-readers';

export interface PortalEntrance extends Pick<SessionOptions, 'agency' | 'restore'> {
  /** Leaves the page on the portal. May call the user to a window. */
  signIn(session: PortalSession, flow: BrowserLockFlow): Promise<{ ok: true } | { ok: false; error: string }>;
}

/** Tells `run.onPage` of all that it stores, and throws `LoginRequiredError` when the session is lost. */
export type ListReader = (page: Page, run: CheckRun) => Promise<unknown>;

export type LookupAnswer = Pick<PortalAnswer, 'status' | 'redirected' | 'finalUrl' | 'text'>;

const LOOKUP_TIMEOUT_MS = 60_000;
const TIMED_OUT: LookupAnswer = { status: 408, redirected: false, finalUrl: '', text: '' };

export function listChecks(
  entrance: PortalEntrance,
  lists: Record<Verdict, ListReader>,
): Required<Pick<VerdictReaders, 'check' | 'fetchList'>> {
  async function readLists(verdicts: readonly Verdict[], run: CheckRun): Promise<Record<Verdict, number>> {
    // Counted as they are told, so that what was stored before a lost session is not missing from the totals.
    const totals = { approved: 0, rejected: 0 };
    await readSignedIn(entrance, run, async (page) => {
      for (const verdict of verdicts) {
        if (run.signal.aborted) return;
        const onPage: CheckRun['onPage'] = (progress) => {
          totals[verdict] += progress.newCount;
          run.onPage(progress);
        };
        await lists[verdict](page, { ...run, onPage });
      }
    });
    return totals;
  }
  return {
    check: (run) => readLists(['approved', 'rejected'], run),
    fetchList: async (verdict, run) => (await readLists([verdict], run))[verdict],
  };
}

/** `begin` is called once for each run. */
export function connectInBrowser(
  entrance: PortalEntrance,
  begin: (page: Page, signal?: AbortSignal) => RefreshConnection['refreshGroup'],
): StatusRefresher['connect'] {
  const flow = 'approval-status-refresh';
  return async (signal) => {
    const session = await open(entrance, flow, signal);
    const entry = await entrance.signIn(session, flow).catch(async (error: unknown) => {
      await session.close();
      throw error;
    });
    if (!entry.ok) {
      await session.close();
      return { signInError: entry.error };
    }
    return {
      refreshGroup: begin(session.page, signal),
      async close(isSound) {
        if (isSound) await keepCookies(session);
        await session.close();
      },
    };
  };
}

/**
 * One request for each file, answered in order. One that fails or hangs is that file's answer alone. What a stop leaves
 * unanswered counts as timed out.
 */
export function lookUpEach(
  page: Page,
  requests: readonly PortalRequest[],
  { concurrency, gapMs = 0, signal }: { concurrency: number; gapMs?: number; signal?: AbortSignal },
): Promise<LookupAnswer[]> {
  const pool = createSlotPool(concurrency);
  const lookUp = async (request: PortalRequest, index: number) => {
    if (gapMs > 0 && index >= concurrency) await sleep(gapMs, signal);
    const oneOfMany = { ...request, timeoutMs: LOOKUP_TIMEOUT_MS, isOneOfMany: true };
    return requestFromPage(page, oneOfMany, signal).catch((error: unknown) => {
      if (error instanceof HttpFailure && ['timeout', 'stopped'].includes(error.reason)) return TIMED_OUT;
      throw error;
    });
  };
  return Promise.all(requests.map((request, index) => pool.run(() => lookUp(request, index))));
}

/** A session that is lost on the way gets one more try, in a window: a portal may turn a hidden browser away. */
async function readSignedIn(
  entrance: PortalEntrance,
  { flow, signal }: CheckRun,
  read: (page: Page) => Promise<void>,
): Promise<void> {
  const session = await open(entrance, flow, signal);
  const attempt = async () => {
    const entry = await entrance.signIn(session, flow);
    if (signal.aborted) return;
    if (!entry.ok) throw new Error(entry.error);
    await read(session.page);
    await keepCookies(session);
  };
  try {
    await attempt();
  } catch (error) {
    if (!(error instanceof LoginRequiredError) || signal.aborted) throw error;
    debugLog('approval', `${entrance.agency}: the session expired during the read — signing in again`);
    if (session.mode === 'headless') await session.relaunch('visible');
    await attempt();
  } finally {
    await session.close();
  }
}

/** A stop ends a sign-in at once, but what has been asked of the portal is still awaited and stored. */
function open({ agency, restore }: PortalEntrance, flow: BrowserLockFlow, signal?: AbortSignal) {
  const mode = getSetting('submission_headless') === '0' ? 'visible' : 'headless';
  return openSession({ agency, restore, flow, mode, signal, staysOpenOnStop: true });
}

async function keepCookies(session: PortalSession): Promise<void> {
  await session
    .saveCookies()
    .catch((error: unknown) => debugLog('approval', `saveCookies failed — ${error}`));
}
