/* One agency's earnings, from its portal into the store. Who asks for the same meanwhile shares the result. */
import { agencyKey, type TrackedAgency } from '../../../../common/agencies/agencies';
import type { AgencyTaskResult } from '../../../../common/reports/earnings';
import { debugError, debugLog } from '../../../lib/logger/debug-log';
import {
  getEarningsHistory,
  getLiveEarnings,
  upsertEarningsHistory,
  upsertLiveEarnings,
} from '../../../services/reports/earnings-store';
import { dedupedFlow, flowKey, withProfileLock } from '../../browser/profile-lock';
import { PROFILE_DIRS } from '../../browser/profiles';
import type { EarningsReading, EarningsSource, HistoryOptions } from '../../core/earnings-source';

export const EARNINGS_TAG = 'earnings-report';

type EarningsFlow = 'earnings-live' | 'earnings-backfill';

/** Throws only what is no matter of the portal, such as a browser that does not start. */
export function fetchLiveEarnings(agency: TrackedAgency, source: EarningsSource): Promise<AgencyTaskResult> {
  return runTask(agency, 'earnings-live', [], async () => {
    if (!source.live) throw new Error(`There are no live earnings at ${agency}`);
    const stored = getEarningsHistory(agencyKey(agency));
    const answer = await source.live(stored);
    const reading = answer.snapshot?.totalEarnings === 0 ? doubtIfSold(agency, answer) : answer;
    // The few months of a live read would pass for the whole history, which then nobody would read.
    return store(agency, stored.length > 0 ? reading : { ...reading, rows: null });
  });
}

export function backfillEarnings(
  agency: TrackedAgency,
  source: EarningsSource,
  { onlyPeriods = [] }: HistoryOptions = {},
): Promise<AgencyTaskResult> {
  return runTask(agency, 'earnings-backfill', onlyPeriods, async () => {
    const answer = await source.history({ onlyPeriods });
    const isBlank = onlyPeriods.length === 0 && answer.rows?.length === 0;
    const reading = isBlank ? doubtIfSold(agency, answer) : answer;
    return { ...store(agency, reading), ...(reading.success && { count: reading.rows?.length ?? 0 }) };
  });
}

/** The months are part of the key: a read of one month is no answer to a request for all. */
function runTask(
  agency: TrackedAgency,
  flow: EarningsFlow,
  months: readonly string[],
  task: () => Promise<AgencyTaskResult>,
): Promise<AgencyTaskResult> {
  const profile = PROFILE_DIRS[agency];
  const logged = async () => {
    const started = Date.now();
    debugLog(EARNINGS_TAG, `${agency} ${flow}: started`);
    const result = await task();
    if (result.error) debugError(EARNINGS_TAG, `${agency} ${flow}: ${result.error}`);
    debugLog(EARNINGS_TAG, `${agency} ${flow}: ended after ${Date.now() - started}ms`);
    return result;
  };
  const key = flowKey(profile, [flow, ...[...months].sort()].join(':'));
  return dedupedFlow(key, () => withProfileLock(profile, logged, { agency, flow }));
}

/** A page that has loaded badly can look like that of somebody who has sold nothing yet. */
function doubtIfSold(agency: TrackedAgency, reading: EarningsReading): EarningsReading {
  const key = agencyKey(agency);
  const hasSold =
    getLiveEarnings()[key]?.totalEarnings || getEarningsHistory(key).some(({ amount }) => amount > 0);
  if (!hasSold) return reading;
  const error = 'The portal shows no earnings, although there were some before. They are kept.';
  return { ...reading, success: false, error, snapshot: null };
}

function store(agency: TrackedAgency, { snapshot, rows, ...result }: EarningsReading): AgencyTaskResult {
  if (snapshot) {
    upsertLiveEarnings(agencyKey(agency), snapshot);
    const { totalEarnings, availableEarnings, totalDownloads } = snapshot;
    debugLog(
      EARNINGS_TAG,
      `${agency}: lifetime $${totalEarnings}, unpaid $${availableEarnings}, ${totalDownloads} downloads`,
    );
  }
  if (rows?.length) {
    upsertEarningsHistory(rows);
    const periods = rows.map(({ period }) => period).sort();
    const sum = rows.reduce((total, { amount }) => total + amount, 0);
    debugLog(
      EARNINGS_TAG,
      `${agency}: ${rows.length} rows stored, ${periods[0]} to ${periods.at(-1)}, $${sum.toFixed(2)}`,
    );
  }
  return result;
}
