import { type ChunkFates, fatesOf } from '../../../common/jobs/history';
import type { ScheduledSubmission, ScheduleKey } from '../../../common/jobs/schedule';
import {
  FAILED_NO_DETAIL_MESSAGE,
  HISTORY_RECOVERY_WINDOW,
  recoverMessageFromHistory,
} from '../../../common/jobs/schedule-sentences';
import { groupRows, keyOf, type ScheduleRow } from '../../lib/agencies/schedule-rules';
import { fetchHistoryRows, timeOf } from '../../lib/jobs/history';
import { fetchJobs } from '../../lib/jobs/jobs';
import { markScheduleDone, markScheduleError } from '../../lib/jobs/schedule';
import {
  countAndFiles,
  firingFirstSeen,
  idOfRow,
  inFlightScheduleKeys,
  isCoveredByRunningWork,
  isRunningAgencyJob,
  jobScheduleKeys,
  type ListedJob,
  type RunningCoverage,
  rowsNamed,
  runningCoverage,
  scheduleLog,
  scheduleRowKey,
} from './bookkeeping';
import { alreadySubmitted } from './environment';
import { loadScheduleRows, refreshSchedules } from './rows';

/* The server ends a job's rows itself. These are the three nets under it, so that no row stays firing. */

const INTERRUPTED_MESSAGE = 'Interrupted before completion — review and Submit now to retry';
const STUCK_FIRING_TICKS = 5;
const CLAIM_GRACE_MS = 60_000;

let sweeps = 0;
let latestCoverage = runningCoverage();
const runningJobAgencies = new Map<string, string>();

/** Another page may have claimed a younger one and be about to post its job. */
const isLongFiring = (row: ScheduledSubmission) =>
  row.status === 'firing' && !(Date.now() - timeOf(row.updated_at) < CLAIM_GRACE_MS);

function fetchRunningCoverage(): Promise<RunningCoverage | null> {
  return fetchJobs().then(
    ({ jobs }) => runningCoverage(jobs),
    () => null,
  );
}

/** At the start: what the end of the program cut short. */
export async function recoverInterruptedRows(rows: readonly ScheduledSubmission[]): Promise<void> {
  const firing = rows.filter(isLongFiring);
  const coverage = firing.length > 0 && (await fetchRunningCoverage());
  if (!coverage) return;
  await resolveFiringRows(
    firing.filter((row) => !isCoveredByRunningWork(row, coverage)),
    INTERRUPTED_MESSAGE,
  );
}

/** Once a tick. */
export async function sweepStuckFiringRows(rows: readonly ScheduledSubmission[]): Promise<void> {
  const sweep = ++sweeps;
  const firing = rows.filter((row) => row.status === 'firing');
  const ids = new Set(firing.map(idOfRow));
  for (const id of firingFirstSeen.keys()) if (!ids.has(id)) firingFirstSeen.delete(id);
  if (firing.length === 0) return;
  // The live news may have begun before this page listened, and a long upload sends none.
  const coverage = (await fetchRunningCoverage()) ?? latestCoverage;
  const stuck = firing.filter((row) => {
    if (isCoveredByRunningWork(row, coverage)) return false;
    const since = firingFirstSeen.get(idOfRow(row)) ?? sweep;
    firingFirstSeen.set(idOfRow(row), since);
    return sweep - since >= STUCK_FIRING_TICKS;
  });
  await resolveFiringRows(stuck);
}

/** With every news of the jobs. */
export async function resolveEndedJobRows(jobs: readonly ListedJob[] | undefined): Promise<void> {
  const coverage = runningCoverage(jobs);
  latestCoverage = coverage;
  if (!jobs) return;
  for (const job of jobs.filter(isRunningAgencyJob)) runningJobAgencies.set(job.id, String(job.agency));
  const ended = [...runningJobAgencies].filter(([id]) => !coverage.jobIds.has(id));
  if (ended.length === 0) return;

  const ownRows = new Set<string>();
  const idleAgencies = new Set<string>();
  for (const [id, agency] of ended) {
    const keys = jobScheduleKeys.get(id);
    if (!keys && !coverage.agencies.has(agency)) idleAgencies.add(agency);
    for (const key of keys ?? []) {
      ownRows.add(scheduleRowKey(key));
      inFlightScheduleKeys.delete(scheduleRowKey(key));
    }
    runningJobAgencies.delete(id);
    jobScheduleKeys.delete(id);
  }
  const isOrphan = (row: ScheduledSubmission) =>
    ownRows.has(idOfRow(row))
      ? !row.job_id || ended.some(([id]) => id === row.job_id)
      : idleAgencies.has(row.agency) && !inFlightScheduleKeys.has(idOfRow(row));
  await resolveFiringRows((await loadScheduleRows()).filter(isLongFiring).filter(isOrphan));
}

/** "Done" when the agency has the file, else the best reason that its history knows. */
async function resolveFiringRows(rows: readonly ScheduleRow[], fallback = FAILED_NO_DETAIL_MESSAGE) {
  if (rows.length === 0) return;
  const done = await alreadySubmitted(rows);
  for (const id of rows.map(idOfRow)) {
    firingFirstSeen.delete(id);
    inFlightScheduleKeys.delete(id);
  }
  logRefused('markDone', [...done], await markScheduleDone([...done].map(keyOf)));

  const failed = rows.filter((row) => !done.has(row));
  const histories = new Map<string, ChunkFates[]>();
  for (const agency of new Set(failed.map((row) => row.agency))) {
    const records = await fetchHistoryRows(agency).catch(() => []);
    histories.set(agency, records.slice(0, HISTORY_RECOVERY_WINDOW).map(fatesOf));
  }
  const sentenceOf = (row: ScheduleRow) =>
    recoverMessageFromHistory(histories.get(row.agency) ?? [], row.file_path) ?? fallback;
  for (const group of groupRows(failed, sentenceOf)) {
    logRefused('markError', group, await markScheduleError(group.map(keyOf), sentenceOf(group[0])));
  }
  await refreshSchedules();
}

function logRefused(action: string, rows: readonly ScheduleRow[], written: readonly ScheduleKey[]): void {
  const taken = new Set(rowsNamed(rows, written));
  const refused = rows.filter((row) => !taken.has(row));
  if (refused.length === 0) return;
  const context = { op: 'schedule.write-refused', action, ...countAndFiles(refused) };
  scheduleLog.warn('scheduled terminal write refused by the server', context);
}
