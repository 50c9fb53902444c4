/* Getty answers only for whole batches. Each is asked for once in a run, however many groups its files fill. */

import { isVerdict } from '../../../../common/agencies/approvals';
import type { StatusRefreshCounts } from '../../../../common/agencies/status-refresh';
import { errorText } from '../../../lib/error-text';
import { bumpReportOnRecordedDays } from '../../../services/status-controller';
import { countOutcomes } from '../../checks/verdicts/status-refresh';
import type { GroupOutcome, StatusRefresher, StatusRefreshItem } from '../../core/verdict-readers';
import type { EspAccess } from '../portal/api/esp-request';
import {
  GettyHttpError,
  GettySessionExpiredError,
  gettyCookie,
  log,
  refreshGettySession,
} from './api-client';
import { fetchBatchResults, type GettyContributionResult, isBatchGone, storeVerdicts } from './batch-results';

const FLOW = 'approval-status-refresh';

interface Reading extends EspAccess {
  isRenewed: boolean;
  /** One that could not be read is here too, without files. */
  batches: Map<string, GettyContributionResult[]>;
}

export const gettyRefresher: StatusRefresher = {
  extras: { throttled: false },
  arrange: (items) =>
    items
      .filter(({ batchId }) => batchId)
      .sort(({ batchId: one = '' }, { batchId: other = '' }) => Number(one > other) - Number(one < other)),
  async connect(signal) {
    try {
      const reading: Reading = {
        cookie: await gettyCookie(FLOW, signal),
        signal,
        isRenewed: false,
        batches: new Map(),
      };
      return { refreshGroup: (items) => refreshGroup(items, reading) };
    } catch (error) {
      return { signInError: errorText(error) };
    }
  },
};

async function refreshGroup(items: readonly StatusRefreshItem[], reading: Reading): Promise<GroupOutcome> {
  const unread = items.flatMap(({ batchId = '' }) => (reading.batches.has(batchId) ? [] : batchId));
  const end = await readBatches(new Set(unread), reading);

  const found: GettyContributionResult[] = [];
  const outcomes = items.flatMap(({ id, batchId = '' }): (keyof StatusRefreshCounts)[] => {
    const batch = reading.batches.get(batchId);
    if (!batch) return [];
    const result = batch.find(({ fileId }) => fileId === id);
    if (!result) return ['couldNotCheck'];
    found.push(result);
    return [isVerdict(result.status) ? result.status : 'inReview'];
  });
  bumpReportOnRecordedDays('getty', storeVerdicts(found));
  return { counts: countOutcomes(outcomes), end };
}

async function readBatches(batchIds: Set<string>, reading: Reading): Promise<GroupOutcome['end']> {
  let hasReadOne = false;
  let lastError: string | undefined;
  for (const batchId of batchIds) {
    try {
      reading.batches.set(batchId, await readBatch(batchId, reading));
      hasReadOne = true;
    } catch (error) {
      if (reading.signal?.aborted) return undefined;
      if (error instanceof GettySessionExpiredError) return { loginRequired: true };
      reading.batches.set(batchId, []);
      if (error instanceof GettyHttpError && error.status === 429) return { throttled: true };
      if (isBatchGone(error)) {
        log(`status refresh: batch ${batchId} is gone on Getty (404 / 410)`);
        continue;
      }
      lastError = errorText(error);
      log(`status refresh: batch ${batchId} could not be read — ${lastError}`);
    }
  }
  return hasReadOne || lastError === undefined ? undefined : { error: lastError };
}

/** The session is renewed once in a run. */
async function readBatch(batchId: string, reading: Reading): Promise<GettyContributionResult[]> {
  try {
    return await fetchBatchResults(batchId, reading);
  } catch (error) {
    if (!(error instanceof GettySessionExpiredError) || reading.isRenewed) throw error;
    reading.isRenewed = true;
    log(`status refresh: session expired at batch ${batchId} — logging in again`);
    reading.cookie = await refreshGettySession(FLOW, reading.signal).catch((failure: unknown) => {
      log(`status refresh: login failed (${errorText(failure)})`);
      throw error;
    });
    return fetchBatchResults(batchId, reading);
  }
}
