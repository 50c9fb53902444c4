/* "Update status": asks about the files in groups, and stores each before the pause that leads to the next. */
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import {
  GROUP_PAUSE_MAX_MS,
  GROUP_PAUSE_MIN_MS,
  REFRESH_GROUP_SIZE,
  type StatusRefreshCounts,
  type StatusRefreshResult,
} from '../../../../common/agencies/status-refresh';
import { errorText } from '../../../lib/error-text';
import { debugLog } from '../../../lib/logger/debug-log';
import { type Clock, createPacer } from '../../../lib/waits';
import { announceApprovals } from '../../../services/status-controller';
import { withProfileLock } from '../../browser/profile-lock';
import { PROFILE_DIRS } from '../../browser/profiles';
import { LOG_TAGS } from '../../core/run-log';
import type {
  GroupOutcome,
  RefreshConnection,
  StatusRefresher,
  StatusRefreshItem,
} from '../../core/verdict-readers';

/** Each announcement makes every page read its folders again. */
const BROADCAST_EVERY_GROUPS = 10;

interface RefreshRun {
  agency: TrackedAgency;
  refresher: StatusRefresher;
  items: readonly StatusRefreshItem[];
  signal?: AbortSignal;
  pacing?: Clock;
  /** For a caller that holds the profile's lock already. */
  isLocked?: boolean;
}

/** Takes the profile's lock within this call, so that a second request finds it held. A failure is in the result. */
export async function refreshStatus(run: RefreshRun): Promise<StatusRefreshResult> {
  const { agency, refresher, items, isLocked } = run;
  const result: StatusRefreshResult = {
    total: items.length,
    checked: 0,
    approved: 0,
    rejected: 0,
    inReview: 0,
    deleted: 0,
    couldNotCheck: 0,
    loginRequired: false,
    ...refresher.extras,
  };
  if (items.length === 0) return result;
  const flow = 'approval-status-refresh';
  const refresh = () => refreshInto(result, run);
  await (isLocked ? refresh() : withProfileLock(PROFILE_DIRS[agency], refresh, { agency, flow }));
  return result;
}

/** How often each outcome occurs. */
export function countOutcomes(outcomes: readonly (keyof StatusRefreshCounts)[]): GroupOutcome['counts'] {
  const counts: GroupOutcome['counts'] = {};
  for (const outcome of outcomes) counts[outcome] = (counts[outcome] ?? 0) + 1;
  return counts;
}

async function refreshInto(result: StatusRefreshResult, run: RefreshRun): Promise<void> {
  const { agency, refresher, items, signal, pacing } = run;
  const log = (line: string) => debugLog(LOG_TAGS[agency], `status refresh: ${line}`);
  const progress = () => `${result.checked}/${result.total}`;
  const pacer = createPacer({ minMs: GROUP_PAUSE_MIN_MS, maxMs: GROUP_PAUSE_MAX_MS }, pacing);
  let connection: RefreshConnection | undefined;
  let unannouncedGroups = 0;
  const announce = () => {
    if (unannouncedGroups > 0) announceApprovals(agency);
    unannouncedGroups = 0;
  };

  try {
    const entry = await refresher.connect(signal);
    if ('signInError' in entry) {
      result.loginRequired = true;
      return log(`login failed (${entry.signInError}) — nothing checked`);
    }
    connection = entry;
    for (let start = 0; start < items.length; start += REFRESH_GROUP_SIZE) {
      if ((await pacer.next(signal)) === 'stopped') return log(`cancelled after ${progress()}`);
      const { counts, end } = await connection.refreshGroup(items.slice(start, start + REFRESH_GROUP_SIZE));
      addCounts(result, counts);
      if (counts.approved || counts.rejected || counts.deleted) unannouncedGroups++;
      if (unannouncedGroups === BROADCAST_EVERY_GROUPS) announce();
      if (!end) continue;
      Object.assign(result, end);
      return log(`${causeOf(end)} at ${progress()} — stopping`);
    }
  } catch (error) {
    result.error = errorText(error);
    log(`error after ${progress()} — ${result.error}`);
  } finally {
    const { pauses, totalMs } = pacer.taken();
    if (pauses > 0) log(`paused ${pauses} time(s) between groups, ${(totalMs / 1000).toFixed(1)} s in total`);
    log(`done ${JSON.stringify(result)}`);
    await connection?.close?.(!result.loginRequired && result.error === undefined);
    announce();
  }
}

function addCounts(result: StatusRefreshResult, counts: GroupOutcome['counts']): void {
  for (const [outcome, count] of Object.entries(counts) as [keyof StatusRefreshCounts, number][]) {
    result[outcome] = (result[outcome] ?? 0) + count;
    result.checked += count;
  }
}

function causeOf(end: NonNullable<GroupOutcome['end']>): string {
  if ('error' in end) return `every read of the group failed (${end.error})`;
  return 'throttled' in end ? 'throttled' : 'session lost or connection failed';
}
