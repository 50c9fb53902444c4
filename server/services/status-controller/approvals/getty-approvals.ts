import type { Verdict } from '../../../../common/agencies/approvals';
import { prepared } from '../../storage/database';
import { listUnfinished } from '../../storage/unfinished-work';
import { writeRowsInChunks } from '../rows';

interface GettyApproval {
  fileId: string;
  fileName?: string | null;
  /** The time of review, as the agency wrote it. */
  date?: string | null;
  batchId?: string | null;
}

interface GettyRejection extends GettyApproval {
  reason: string | null;
  date: string | null;
}

/** Without a readable time of review a verdict counts on the day it was first read, however often it is read. */
const checkedAt = (status: string) =>
  `checked_at = iif(status = ${status} AND (coalesce(@date, reviewed_date) IS NULL OR @date = reviewed_date),
     checked_at, excluded.checked_at)`;

/** Drops the reason of an earlier rejection; what else is not given stays, so the report keeps the day of review. */
export function batchUpsertApproval(entries: readonly GettyApproval[], status: string): number {
  return writeRowsInChunks(
    `INSERT INTO getty_approval (file_id, status, checked_at, reviewed_date, file_name, batch_id)
     VALUES (@fileId, @status, datetime('now'), @date, @fileName, @batchId)
     ON CONFLICT (file_id) DO UPDATE SET status = @status, ${checkedAt('@status')}, rejection_reason = NULL,
       reviewed_date = coalesce(@date, reviewed_date), file_name = coalesce(@fileName, file_name),
       batch_id = coalesce(@batchId, batch_id)`,
    entries,
    (entry) => ({ ...valuesOf(entry), status }),
  );
}

/** Replaces all details, even by nothing; only the batch stays when none is given. */
export function batchUpsertRejectedWithDetails(entries: readonly GettyRejection[]): number {
  return writeRowsInChunks(
    `INSERT INTO getty_approval (file_id, status, checked_at, rejection_reason, reviewed_date, file_name, batch_id)
     VALUES (@fileId, 'rejected', datetime('now'), @reason, @date, @fileName, @batchId)
     ON CONFLICT (file_id) DO UPDATE SET status = 'rejected', ${checkedAt("'rejected'")},
       rejection_reason = @reason, reviewed_date = @date, file_name = @fileName, batch_id = coalesce(@batchId, batch_id)`,
    entries,
    (entry) => ({ ...valuesOf(entry), reason: entry.reason }),
  );
}

/** The stored verdicts of each batch. Those that were neither submitted from here nor left to the user are left out. */
export function getBatchSubmissionInfo(batchIds: readonly string[]): Map<string, Record<Verdict, number>> {
  const count = (verdict: Verdict) =>
    `(SELECT count(*) FROM getty_approval WHERE batch_id = asked.value AND status = '${verdict}') AS ${verdict}`;
  const rows = prepared<Record<Verdict, number> & { batchId: string }>(
    `SELECT asked.value AS batchId, ${count('approved')}, ${count('rejected')} FROM json_each(?) AS asked
     WHERE EXISTS (SELECT 1 FROM getty_submissions WHERE batch_id = asked.value)
       OR asked.value IN (SELECT value FROM json_each(?))`,
  ).all(JSON.stringify(batchIds), JSON.stringify(listUnfinished('getty-submit').map(({ id }) => id)));
  return new Map(rows.map(({ batchId, ...counts }) => [batchId, counts]));
}

function valuesOf({ fileId, fileName = null, date = null, batchId = null }: GettyApproval): object {
  return { fileId, fileName, date, batchId };
}
