import type { ReportMediaType } from '../../../../common/reports/report';
import { prepared } from '../../storage/database';
import { writeRowsInChunks } from '../rows';

/* Shutterstock may change its mind about a file; a rejection's details stay when it turns into an approval. */

export interface ShutterApproval {
  fileId: string;
  reviewDatetime?: string | null;
}

export interface ShutterRejection {
  fileId: string;
  detail: { reason?: string | null; dateSubmitted?: string | null; dateReviewed?: string | null };
}

export interface DataCatalogEntry {
  fileId: string;
  mediaType: ReportMediaType;
}

/** Stands in for the time of review where the agency tells none. */
const SUBMIT_TIME =
  "(SELECT max(submitted_at) FROM shutter_submissions WHERE file_id = @fileId AND file_id <> '')";

/** What was submitted more than so many days ago and has no verdict, the newest first. */
export function findUndecided(days: number): { id: string; path: string }[] {
  return prepared<{ id: string; path: string }>(
    `SELECT file_id AS id, min(file_path) AS path FROM shutter_submissions AS submission
     WHERE file_id <> '' AND submitted_at < datetime('now', ?)
       AND NOT EXISTS (SELECT 1 FROM shutter_approval WHERE file_id = submission.file_id)
     GROUP BY file_id ORDER BY max(submitted_at) DESC`,
  ).all(`-${days} days`);
}

export function batchUpsertApproval(fileIds: readonly string[], status: string): number {
  return writeRowsInChunks(
    `INSERT INTO shutter_approval (file_id, status, checked_at, date_reviewed)
     VALUES (@fileId, @status, datetime('now'), iif(@status = 'approved', ${SUBMIT_TIME}, NULL))
     ON CONFLICT (file_id) DO UPDATE SET status = @status, checked_at = excluded.checked_at,
       date_reviewed = coalesce(excluded.date_reviewed, date_reviewed)`,
    fileIds,
    (fileId) => ({ fileId, status }),
  );
}

/** A real time of review replaces whatever is stored; the time of submission fills only a new row. */
export function batchUpsertApprovedWithDates(entries: readonly ShutterApproval[]): number {
  return writeRowsInChunks(
    `INSERT INTO shutter_approval (file_id, status, checked_at, date_reviewed)
     VALUES (@fileId, 'approved', datetime('now'), coalesce(@reviewed, ${SUBMIT_TIME}))
     ON CONFLICT (file_id) DO UPDATE SET status = 'approved', checked_at = excluded.checked_at,
       date_reviewed = coalesce(@reviewed, date_reviewed)`,
    entries,
    ({ fileId, reviewDatetime }) => ({ fileId, reviewed: storedReviewTime(reviewDatetime) }),
  );
}

/** Leaves alone, and does not count, a rejection that brings nothing new. */
export function batchUpsertRejectedIncremental(entries: readonly ShutterRejection[]): number {
  const stored = 'status, rejection_reason, date_submitted, date_reviewed';
  const merged = `'rejected', coalesce(@reason, rejection_reason), coalesce(@submitted, date_submitted),
    coalesce(@reviewed, date_reviewed)`;
  return writeRowsInChunks(
    `INSERT INTO shutter_approval (file_id, checked_at, ${stored})
     VALUES (@fileId, datetime('now'), 'rejected', @reason, @submitted, @reviewed)
     ON CONFLICT (file_id) DO UPDATE SET checked_at = excluded.checked_at, (${stored}) = (${merged})
     WHERE (${stored}) IS NOT (${merged})`,
    entries,
    ({ fileId, detail }) => ({
      fileId,
      reason: detail.reason ?? null,
      submitted: detail.dateSubmitted ?? null,
      reviewed: storedReviewTime(detail.dateReviewed),
    }),
  );
}

/** Whatever the data catalog lists is approved. It tells no time of review, so a file keeps the day it was first seen. */
export function batchUpsertDataCatalog(entries: readonly DataCatalogEntry[]): number {
  return writeRowsInChunks(
    `INSERT INTO shutter_approval (file_id, status, checked_at, data_catalog_media_type)
     VALUES (@fileId, 'approved', datetime('now'), @mediaType)
     ON CONFLICT (file_id) DO UPDATE SET status = 'approved', data_catalog_media_type = @mediaType,
       checked_at = iif(status = 'approved', checked_at, excluded.checked_at)`,
    entries,
    ({ fileId, mediaType }) => ({ fileId, mediaType }),
  );
}

/** In the database's own form, so that the list can be sorted as text. */
function storedReviewTime(text: string | null | undefined): string | null {
  const time = Date.parse(text ?? '');
  return Number.isNaN(time) ? null : new Date(time).toISOString().slice(0, 19).replace('T', ' ');
}
