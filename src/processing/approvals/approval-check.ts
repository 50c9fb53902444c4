import i18next from 'i18next';
import { useEffect, useMemo } from 'react';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { ApprovalCheckEvent, Verdict } from '../../../common/agencies/approvals';
import { AGENCY_SHORT_NAMES } from '../../lib/agencies/agency-names';
import { unlockPortals } from '../../lib/agencies/credentials';
import { msReportQuery } from '../../lib/agencies/ms-report';
import {
  type CheckStream,
  fetchApprovalCounts,
  fetchCheckStatus,
  readCheckStream,
  stopCheck,
} from '../../lib/agencies/statuses/approvals';
import { describeServerError } from '../../lib/client/api';
import { getClientLogger } from '../../lib/client/client-log';
import { ALL_FOLDER_CONTENTS } from '../../lib/client/queries';
import { pageQueryClient } from '../../lib/client/query-client';
import { notify } from '../../lib/shell/toast';
import { translateErrorCode } from '../../lib/text/i18n';
import { createStore, useField } from '../../lib/view/store';
import {
  ADOBE_OLDER_PAGE_THRESHOLD,
  clearThrottleCooldown,
  startThrottleCooldown,
} from './approval-throttle';
import { type ApprovalRange, rememberApprovalRanges } from './ranges';

/* Reading an agency's verdicts: one run for each agency, whichever views show it. */

interface ApprovalCheckState {
  running: boolean;
  /** How the last run ended: its gains, "Done" when they are not known, "Stopped", or "Error: …". */
  summary: string | null;
}

type ApprovalDelta = Record<Verdict, number>;

const CHECK_DONE_SUMMARY = 'Done';
const STOPPED_SUMMARY = 'Stopped';
const APPROVAL_CHECK_MAX_PAGES = 30;
const IDLE: ApprovalCheckState = { running: false, summary: null };

const states = createStore({ adobe: IDLE, shutterstock: IDLE, getty: IDLE });
/** What the newest check or status refresh gained. */
const deltas = createStore<Partial<Record<TrackedAgency, ApprovalDelta>>>({});
const runs = new Map<TrackedAgency, AbortController>();

export const useApprovalDelta = (agency: TrackedAgency) => useField(deltas, agency);
export const recordApprovalDelta = (agency: TrackedAgency, delta?: ApprovalDelta) =>
  deltas.set({ [agency]: delta });

export function useApprovalCheck(agency: TrackedAgency) {
  const state = useField(states, agency);
  useEffect(() => void reattach(agency), [agency]);
  return useMemo(
    () => ({
      state,
      start: (pages?: number[]) => startCheck(agency, pages),
      startMultiFetch: (ranges: readonly ApprovalRange[]) => startMultiFetch(agency, ranges),
      stop: () => stop(agency),
    }),
    [agency, state],
  );
}

type Outcome = 'done' | 'stopped' | { error: string };
type Ending = Extract<ApprovalCheckEvent, { type: 'check:done' | 'check:error' }>;
/** Resolves to the event that ended the stream; to nothing when the run was stopped, here or on another page. */
type ReadStream = (stream: CheckStream) => Promise<Ending | undefined>;

function outcomeOf(ending: Ending | undefined): Outcome {
  if (!ending) return 'stopped';
  return ending.type === 'check:done' ? 'done' : { error: ending.error || 'unknown' };
}

/** `pages` are those of Getty's batch list. */
function startCheck(agency: TrackedAgency, pages: number[] = []): Promise<void> {
  const body = { maxPages: APPROVAL_CHECK_MAX_PAGES, ...(pages.length > 0 && { pages }) };
  return run(agency, 'check', async (read) => {
    await unlockPortals([agency]);
    return outcomeOf(await read({ route: 'check-approval', body }));
  });
}

/** A full check goes on when its page is gone. */
async function reattach(agency: TrackedAgency): Promise<void> {
  if (states.get()[agency].running) return;
  const status = await fetchCheckStatus(agency).catch(() => undefined);
  if (status?.running)
    await run(agency, 'reattach', async (read) => outcomeOf(await read({ route: 'check-approval/events' })));
}

async function startMultiFetch(agency: TrackedAgency, ranges: readonly ApprovalRange[]): Promise<void> {
  if (ranges.length === 0 || states.get()[agency].running) return;
  rememberApprovalRanges(agency, ranges);
  await run(agency, 'multi-fetch', async (read) => {
    await unlockPortals([agency]);
    // A failed range does not keep the next from being read, but the run has failed.
    let outcome: Outcome = 'done';
    for (const [at, range] of ranges.entries()) {
      const ending = await read({ route: 'fetch-approval', body: range });
      if (!ending) return outcome === 'done' ? 'stopped' : outcome;
      if (agency === 'adobe' && ending.type === 'check:error' && ending.code === 'throttled') {
        stopAfterAdobeThrottle({ ...range, startPage: ending.page ?? range.startPage }, ranges.slice(at + 1));
        return outcome;
      }
      if (outcome === 'done') outcome = outcomeOf(ending);
    }
    if (agency === 'adobe' && ranges.some(({ endPage }) => endPage > ADOBE_OLDER_PAGE_THRESHOLD))
      clearThrottleCooldown();
    return outcome;
  });
}

/** The dialog opens next time at the page that was refused. */
function stopAfterAdobeThrottle(unread: ApprovalRange, later: readonly ApprovalRange[]): void {
  startThrottleCooldown();
  rememberApprovalRanges('adobe', [unread, ...later]);
  notify.warning(i18next.t('operate:approval.throttleStopped', { page: unread.startPage }));
}

async function run(
  agency: TrackedAgency,
  op: 'check' | 'multi-fetch' | 'reattach',
  work: (read: ReadStream) => Promise<Outcome>,
): Promise<void> {
  if (states.get()[agency].running) return;
  const controller = new AbortController();
  const { signal } = controller;
  const log = getClientLogger('browser').child({ agency, op });
  runs.set(agency, controller);
  states.set({ [agency]: { running: true, summary: null } });
  recordApprovalDelta(agency, undefined);

  const read: ReadStream = async (stream) => {
    let ending: Ending | undefined;
    log.info(`reading SSE stream of ${stream.route}`, { ...stream.body });
    await readCheckStream(agency, stream, signal, (event) => {
      log.info('SSE event', { ...event });
      if (event.type === 'check:done' || event.type === 'check:error') ending ??= event;
    }).catch((error) => {
      if (!ending) throw error;
    });
    return ending;
  };
  const readCounts = () => fetchApprovalCounts(agency).catch(() => undefined);

  const before = op === 'reattach' ? undefined : await readCounts();
  const outcome = await work(read).catch(
    (error): Outcome => ({ error: describeServerError(error, i18next.t) }),
  );
  const after = outcome === 'done' && before ? await readCounts() : undefined;
  // Whoever stopped the run has the last word, and its successor may be under way by now.
  if (signal.aborted) return log.info('stopped');
  if (typeof outcome === 'object') log.error('approval check failed', outcome);
  const gain = (verdict: Verdict) => (before && after ? Math.max(0, after[verdict] - before[verdict]) : 0);
  finish(agency, outcome, after && { approved: gain('approved'), rejected: gain('rejected') });
}

async function stop(agency: TrackedAgency): Promise<void> {
  const controller = runs.get(agency);
  controller?.abort();
  const outcome = await stopCheck(agency).then(
    (): Outcome => 'stopped',
    (error) => ({ error: describeServerError(error, i18next.t) }),
  );
  if (runs.get(agency) === controller) finish(agency, outcome);
}

function finish(agency: TrackedAgency, outcome: Outcome, delta?: ApprovalDelta): void {
  const summary = approvalCheckSummary(outcome, delta);
  runs.delete(agency);
  states.set({ [agency]: { running: false, summary } });
  if (delta) recordApprovalDelta(agency, delta);
  // A check that failed must never look like one that found nothing new.
  if (typeof outcome === 'object') notify.error(summary, { description: AGENCY_SHORT_NAMES[agency] });
  void rereadVerdicts();
}

/** Of every folder: an agency's verdicts reach them all. */
export async function rereadVerdicts(): Promise<void> {
  const keys = [ALL_FOLDER_CONTENTS, msReportQuery.queryKey];
  await Promise.all(keys.map((queryKey) => pageQueryClient()?.invalidateQueries({ queryKey })));
}

function approvalCheckSummary(outcome: Outcome, delta?: ApprovalDelta): string {
  if (typeof outcome === 'object') return `Error: ${translateErrorCode(outcome.error, i18next.t)}`;
  if (outcome === 'stopped') return STOPPED_SUMMARY;
  return delta ? `+${delta.approved} approved, +${delta.rejected} rejected` : CHECK_DONE_SUMMARY;
}
