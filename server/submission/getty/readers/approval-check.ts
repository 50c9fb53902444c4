import { setMaxListeners } from 'node:events';
import type { Verdict } from '../../../../common/agencies/approvals';
import { gettyStoreRead } from '../../../services/status-controller';
import { PROFILE_DIRS } from '../../browser/profiles';
import type { CheckRun } from '../../core/verdict-readers';
import { recoverPendingRestore } from '../language';
import type { BatchRecord } from '../portal/api/batch-list';
import type { EspAccess } from '../portal/api/esp-request';
import { throughSavedCookies } from '../portal/preferences';
import { GettySessionExpiredError, gettyCookie, log, readRenewing } from './api-client';
import { countIn, fetchGettyBatches } from './batch-listing';
import { takeBatchPages } from './batch-page-cache';
import { fetchBatchResults, isBatchGone, storeVerdicts } from './batch-results';
import { settleByLists } from './noted-submits';

const BATCH_CHUNK_SIZE = 5;

/** Gives the totals that are stored, not what this run found. */
export async function checkGettyApproval(run: CheckRun): Promise<Record<Verdict, number>> {
  const { flow, signal } = run;
  // Each request listens for the stop: two for a batch, and those of the group before may still be closing.
  setMaxListeners(4 * BATCH_CHUNK_SIZE, signal);
  const listed = takeBatchPages();
  await readRenewing(flow, { cookie: await gettyCookie(flow, signal), signal }, (access) =>
    runGettyApprovalCheck(access, run, listed),
  );
  const approved = gettyStoreRead.getApprovalCount('approved');
  const rejected = gettyStoreRead.getApprovalCount('rejected');
  log(`Approval check done: ${approved} approved, ${rejected} rejected`);
  return { approved, rejected };
}

async function runGettyApprovalCheck(
  access: EspAccess,
  run: CheckRun,
  listed: BatchRecord[][],
): Promise<void> {
  const batches = await fetchGettyBatches(access, run.pages ?? [], listed);
  // What an interrupted run left: its files are stored before their verdicts, and the language goes back.
  await settleByLists(access);
  await recoverPendingRestore(throughSavedCookies(PROFILE_DIRS.getty), PROFILE_DIRS.getty);
  const filled = batches.filter((batch) => countIn(batch, 'contributions_count') > 0);
  await readBatches([...new Set(filled.map(({ id }) => String(id)))], access, run);
}

/**
 * Whatever was read is stored before a stop or a second failure ends the walk. A single batch that Getty cannot show
 * must not hide the older ones: its failure is told once these are read.
 */
async function readBatches(
  batchIds: string[],
  access: EspAccess,
  { signal, onPage }: CheckRun,
): Promise<void> {
  const failures: unknown[] = [];
  for (let done = 0; done < batchIds.length; ) {
    const group = batchIds.slice(done, done + BATCH_CHUNK_SIZE);
    const reads = await Promise.allSettled(group.map((batchId) => fetchBatchResults(batchId, access)));
    const results = reads.flatMap((read) => (read.status === 'fulfilled' ? read.value : []));
    storeVerdicts(results);
    if (signal.aborted) return;
    for (const read of reads)
      if (read.status === 'rejected' && !isBatchGone(read.reason)) failures.push(read.reason);
    if (failures.length > 1) break;
    done += group.length;
    onPage({ page: done, totalPages: batchIds.length, newCount: results.length });
  }
  if (failures.length === 0) return;
  // A lost session is renewed, and all is read again.
  throw failures.find((failure) => failure instanceof GettySessionExpiredError) ?? failures[0];
}
