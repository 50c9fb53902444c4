import { writeRowsInChunks } from '../rows';

export interface AdobeRejection {
  fileId: string;
  reason?: string | null;
  dateChecked?: string | null;
}

/** Writes the whole row anew: an earlier rejection's details go. */
export function batchUpsertApproval(fileIds: readonly string[], status: string): number {
  return writeRowsInChunks(
    "INSERT OR REPLACE INTO adobe_approval (file_id, status, checked_at) VALUES (@fileId, @status, datetime('now'))",
    fileIds,
    (fileId) => ({ fileId, status }),
  );
}

/** A detail that is not given stays as it is stored. */
export function batchUpsertRejectedWithDetails(entries: readonly AdobeRejection[]): number {
  return writeRowsInChunks(
    `INSERT INTO adobe_approval (file_id, status, checked_at, rejection_reason, date_checked)
     VALUES (@fileId, 'rejected', datetime('now'), @reason, @dateChecked)
     ON CONFLICT (file_id) DO UPDATE SET status = 'rejected', checked_at = excluded.checked_at,
       rejection_reason = coalesce(@reason, rejection_reason), date_checked = coalesce(@dateChecked, date_checked)`,
    entries,
    ({ fileId, reason = null, dateChecked = null }) => ({ fileId, reason, dateChecked }),
  );
}
