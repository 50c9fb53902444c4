import type { FailureReason } from '../../../common/jobs/failure-reasons';
import type { LimitHit, SubmissionHistoryHead, SubmissionHistoryRecord } from '../../../common/jobs/history';
import { NOT_SUBMITTED_MESSAGE } from '../../../common/jobs/schedule-sentences';
import { inTurns } from '../../lib/turns/in-turns';
import { sqlReportMediaTypeExpr } from '../reports/report-rules';
import { agencyDayKey, agencyMidnightUtc, isoInstant } from '../reports/shutterstock-quota';
import { resolveQuotaConfig } from '../reports/shutterstock-quota-store';
import { prepared } from '../storage/database';

/*
 * What the runs to the tracked agencies did: one row for each chunk. `taken-up-files.ts` takes files off the rows, and
 * `library/records/rekey-history.ts` lets their paths follow what moves.
 */

export interface NewHistoryRecord
  extends Pick<
    SubmissionHistoryRecord,
    | 'agency'
    | 'batch_type'
    | 'folder'
    | 'file_count'
    | 'submitted'
    | 'failed'
    | 'skipped'
    | 'started_at'
    | 'completed_at'
  > {
  duration_ms?: number;
  error?: string;
  failed_files?: readonly string[];
  deferred_files?: readonly string[];
  /** Only for the agency's own limit, not for other refusals of the account. */
  limit_hit?: boolean;
  log?: string;
  failure_reasons?: Record<string, FailureReason>;
  runId?: string;
}

/** Answers the new row's id. */
export function insertSubmissionHistory(record: NewHistoryRecord): number {
  const { failed_files, deferred_files, failure_reasons = {} } = record;
  const { lastInsertRowid } = prepared(
    `INSERT INTO submission_history (agency, batch_type, folder, file_count, submitted, failed, skipped,
       duration_ms, error, started_at, completed_at, failed_files, limit_hit, deferred_files, log,
       failure_reasons, run_id)
     VALUES (@agency, @batch_type, @folder, @file_count, @submitted, @failed, @skipped,
       @duration_ms, @error, @started_at, @completed_at, @failed_files, @limit_hit, @deferred_files, @log,
       @failure_reasons, @runId)`,
  ).run({
    ...record,
    duration_ms: record.duration_ms ?? null,
    error: record.error ?? null,
    failed_files: failed_files ? JSON.stringify(failed_files) : null,
    deferred_files: deferred_files ? JSON.stringify(deferred_files) : null,
    limit_hit: record.limit_hit ? 1 : null,
    log: record.log || null,
    failure_reasons: Object.keys(failure_reasons).length > 0 ? JSON.stringify(failure_reasons) : null,
    runId: record.runId ?? null,
  });
  return Number(lastInsertRowid);
}

/** Newest first. */
export function getHistoryByAgency(agency: string): SubmissionHistoryRecord[] {
  return prepared<SubmissionHistoryRecord>(
    'SELECT * FROM submission_history WHERE agency = ? ORDER BY completed_at DESC, id DESC',
  ).all(agency);
}

/** What lies behind a long log costs a walk through it, so even rows without theirs are read in portions. */
const HEADS_PER_TURN = 50;

/** Newest first, without the logs. */
export async function getHistoryHeads(agency: string): Promise<SubmissionHistoryHead[]> {
  const order = prepared<{ id: number }>(
    'SELECT id FROM submission_history WHERE agency = ? ORDER BY completed_at DESC, id DESC',
  ).all(agency);
  const head = prepared<SubmissionHistoryHead>(
    `SELECT id, agency, batch_type, folder, file_count, submitted, failed, skipped, duration_ms, error, started_at,
       completed_at, failed_files, limit_hit, deferred_files, octet_length(log) AS log_size, failure_reasons, run_id
     FROM submission_history WHERE id = ?`,
  );
  const heads: SubmissionHistoryHead[] = [];
  for await (const rows of inTurns(order, HEADS_PER_TURN)) {
    heads.push(...rows.flatMap(({ id }) => head.get(id) ?? []));
  }
  return heads;
}

export function getHistoryLog(id: number): string | null {
  return (
    prepared<{ log: string | null }>('SELECT log FROM submission_history WHERE id = ?').get(id)?.log ?? null
  );
}

export function deleteHistoryRecord(id: number): boolean {
  return prepared('DELETE FROM submission_history WHERE id = ?').run(id).changes > 0;
}

export function clearHistoryByAgency(agency: string): number {
  return prepared('DELETE FROM submission_history WHERE agency = ?').run(agency).changes;
}

const ADOBE_WINDOW_HOURS = 168;

/**
 * What shows that the limit of the refusal `hit` is over. Instants come in two forms, so all go through
 * `datetime()`. That cuts to seconds, which keeps the refusing run's own accepted files from clearing it.
 */
const CLEARED_BY = {
  // A row without a duration tells what an earlier run had sent, maybe before the refusal.
  adobe: `SELECT 1 FROM submission_history AS later
    WHERE later.agency = 'adobe' AND later.submitted > 0 AND NOT IFNULL(later.limit_hit, 0)
      AND later.duration_ms IS NOT 0 AND later.error IS NOT '${NOT_SUBMITTED_MESSAGE}'
      AND datetime(later.completed_at) > datetime(hit.completed_at)`,
  // Not by the history: a run that submitted nothing writes rows as well.
  shutterstock: `SELECT 1 FROM shutter_submissions
    WHERE datetime(submitted_at) > datetime(hit.completed_at)
      AND ${sqlReportMediaTypeExpr('file_path')} = hit.batch_type`,
};

/**
 * The limit refusals that still stand, newest first: of Adobe Stock's last week at most one, of Shutterstock's
 * present day at most one for each media type.
 */
export function getRecentLimitHits(agency: keyof typeof CLEARED_BY, now: Date): LimitHit[] {
  const since =
    agency === 'adobe'
      ? new Date(now.getTime() - ADOBE_WINDOW_HOURS * 3_600_000)
      : startOfDay(now, resolveQuotaConfig().timeZone);
  const rows = prepared<Pick<SubmissionHistoryRecord, 'batch_type' | 'completed_at'>>(
    `SELECT batch_type, completed_at FROM submission_history AS hit
     WHERE agency = ? AND limit_hit = 1 AND datetime(completed_at) >= datetime(?)
       AND NOT EXISTS (${CLEARED_BY[agency]})
     ORDER BY datetime(completed_at) DESC, id DESC`,
  ).all(agency, since.toISOString());

  const hits = new Map<string, LimitHit>();
  for (const { batch_type, completed_at } of rows) {
    const group = agency === 'adobe' ? '' : batch_type;
    const at: string | null = new Date(isoInstant(completed_at)).toJSON();
    if (!at || hits.has(group)) continue;
    hits.set(group, { mediaType: group === 'photo' || group === 'video' ? group : null, at });
  }
  return [...hits.values()];
}

function startOfDay(now: Date, timeZone: string): Date {
  return agencyMidnightUtc(agencyDayKey(now, timeZone), timeZone);
}
