import { TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import { groupBy } from '../../../common/group-by';
import type {
  ScheduledSubmission,
  ScheduleKey,
  ScheduleStatus,
  ScheduleTime,
} from '../../../common/jobs/schedule';
import { normalizePath } from '../../../common/paths';
import { batchCheckMetadataStatus } from '../metadata/metadata-index';
import { getDb, prepared } from '../storage/database';
import { submittedAmong } from './already-submitted';

/*
 * One row for each file and agency. The server stores and arbitrates; what is due, a page decides. Several pages
 * may race for a row, so each change is guarded by the row's status and answers the keys that it really wrote.
 */

interface NewSchedules {
  filePaths: readonly string[];
  agency: string;
  scheduledAt: ScheduleTime;
}

/** Schedules what the agency does not have yet, and tells how many. A new schedule wins over any earlier one. */
export function createBulk({ filePaths, agency, scheduledAt }: NewSchedules): number {
  const submitted = new Set(submittedAmong(agency, filePaths));
  const eligible = filePaths.filter((path) => !submitted.has(path));
  // "WHERE TRUE" tells SQLite that the ON which follows belongs to no join.
  prepared(
    `INSERT INTO scheduled_submissions (file_path, agency, scheduled_at, status, created_at, updated_at)
     SELECT value, ?, ?, 'pending', datetime('now'), datetime('now') FROM json_each(?) WHERE TRUE
     ON CONFLICT (file_path, agency) DO UPDATE SET scheduled_at = excluded.scheduled_at, status = 'pending',
       last_error = NULL, defer_count = 0, updated_at = excluded.updated_at`,
  ).run(agency, scheduledAt, JSON.stringify(eligible));
  return eligible.length;
}

export function reschedule(keys: Keys, scheduledAt: ScheduleTime): ScheduleKey[] {
  return applyUpdate(keys, {
    set: `scheduled_at = @scheduledAt, status = 'pending', defer_count = 0, job_id = NULL`,
    where: `status <> 'firing'`,
    values: { scheduledAt },
  });
}

export function snoozeSchedules(keys: Keys): void {
  getDb().transaction(() => updateTogether(keys, { set: `status = 'snoozed'` }))();
}

/** The claim: the caller submits exactly the keys that it gets back. */
export function markFiring(keys: Keys): ScheduleKey[] {
  return applyUpdate(keys, {
    set: `status = 'firing', job_id = NULL`,
    where: `status IN ('pending', 'error')`,
  });
}

export function markDone(keys: Keys): ScheduleKey[] {
  return applyUpdate(keys, {
    set: `status = 'done', last_error = NULL, defer_count = 0, job_id = NULL`,
    where: `status IN ('pending', 'firing', 'error')`,
  });
}

export function markError(keys: Keys, lastError: string): ScheduleKey[] {
  return applyUpdate(keys, {
    set: `status = 'error', last_error = @lastError, job_id = NULL`,
    where: `status = 'firing'`,
    values: { lastError },
  });
}

/** Ties claimed rows to the job that submits their files, and tells how many. A row keeps its first job. */
export function stampScheduleJobId(jobId: string, keys: Keys): number {
  return updateTogether(keys, {
    set: 'job_id = @jobId',
    where: `status = 'firing' AND job_id IS NULL`,
    values: { jobId },
  });
}

/**
 * A job's outcome for its rows: "error" with the message, or "done" without one. It never overwrites what the user
 * or another writer has made of a row since.
 */
export function writeJobOutcome(jobId: string, keys: Keys, message: string | null): number {
  return updateTogether(keys, {
    set: 'status = @status, last_error = @message, job_id = NULL',
    where: `status = 'firing' AND job_id = @jobId`,
    values: { status: message === null ? 'done' : 'error', message, jobId },
  });
}

/** Gives the jobs that have no other row left to send. One with a new time still names its old job. */
export function deleteByKeys(keys: Keys): string[] {
  const remove = prepared<{ job_id: string | null }>(
    'DELETE FROM scheduled_submissions WHERE file_path = ? AND agency = ? RETURNING job_id',
  );
  const rows = getDb().transaction(() =>
    keys.flatMap(({ filePath, agency }) => remove.all(filePath, agency)),
  )();
  const hasMore = prepared(`SELECT 1 FROM scheduled_submissions WHERE job_id = ? AND status = 'firing'`);
  return [...new Set(rows.flatMap((row) => row.job_id ?? []))].filter((job) => !hasMore.get(job));
}

/**
 * Ends the rows whose files have reached the agency by whatever way. A firing row waits for its job, or it could
 * flicker to "done" and back while later chunks still run.
 *
 * Every open page gets the whole list once a minute, so what was done long ago leaves it. The history keeps that. A row
 * that was missed for months and is done today stays as long as any other.
 */
export function reconcileSubmitted(): void {
  const longDone = `FROM scheduled_submissions WHERE status = 'done' AND updated_at < datetime('now', '-90 days')`;
  // Even a deletion of nothing has to wait for another program that writes, and the whole server with it.
  if (prepared(`SELECT 1 ${longDone} LIMIT 1`).get()) prepared(`DELETE ${longDone}`).run();
  const waiting = getDb()
    .prepare<[string], string>(
      `SELECT file_path FROM scheduled_submissions WHERE agency = ? AND status IN ('pending', 'error')`,
    )
    .pluck();
  const keys = TRACKED_AGENCIES.flatMap((agency) =>
    submittedAmong(agency, waiting.all(agency)).map((filePath) => ({ filePath, agency })),
  );
  if (keys.length > 0) markDone(keys);
}

export function listSchedules(status?: ScheduleStatus): ScheduledSubmission[] {
  return getDb()
    .prepare<unknown[], ScheduledSubmission>(
      `SELECT * FROM scheduled_submissions ${status ? 'WHERE status = ?' : ''} ORDER BY scheduled_at`,
    )
    .all(status ? [status] : []);
}

/** Finished rows pile up without bound, and their readiness interests nobody. */
const READINESS_SCAN_STATUSES: readonly ScheduleStatus[] = ['pending', 'firing', 'error', 'snoozed'];

/** With the readiness that the grid shows, too. */
export function listSchedulesEnriched(status?: ScheduleStatus): ScheduledSubmission[] {
  const rows = listSchedules(status);
  const open = rows.filter((row) => READINESS_SCAN_STATUSES.includes(row.status));
  const readiness = batchCheckMetadataStatus(open.map((row) => row.file_path));
  for (const row of open) row.metadata_complete = readiness.get(normalizePath(row.file_path)) ?? null;
  return rows;
}

type Keys = readonly ScheduleKey[];

interface Update {
  set: string;
  where?: string;
  values?: Record<string, string | null>;
}

/** The keys written, in the caller's order and spelling. Of a row that is named twice, the first. */
function applyUpdate(keys: Keys, update: Update): ScheduleKey[] {
  // Not RETURNING: that knows only the stored spelling of a path.
  const find = getDb()
    .prepare<object, number>(
      `SELECT min(asked.key) FROM json_each(@paths) AS asked CROSS JOIN scheduled_submissions AS schedule
       WHERE file_path = asked.value AND +agency = @agency AND ${update.where ?? 'TRUE'} GROUP BY schedule.rowid`,
    )
    .pluck();
  return getDb().transaction(() => {
    const isWritten: boolean[] = [];
    for (const [agency, ofAgency] of groupBy([...keys.entries()], ([, key]) => key.agency)) {
      const paths = JSON.stringify(ofAgency.map(([, key]) => key.filePath));
      for (const at of find.all({ ...update.values, paths, agency })) isWritten[ofAgency[at]![0]] = true;
    }
    const written = keys.filter((_, place) => isWritten[place]);
    updateTogether(written, update);
    return written;
  })();
}

/** Tells how many rows it wrote. There may be thousands, so it takes one statement for each agency. */
function updateTogether(keys: Keys, { set, where = 'TRUE', values }: Update): number {
  // "+agency" keeps the planner on the path: by agency and status it would read every firing row.
  const update = prepared(
    `UPDATE scheduled_submissions SET ${set}, updated_at = datetime('now')
     WHERE file_path IN (SELECT value FROM json_each(@paths)) AND +agency = @agency AND ${where}`,
  );
  let written = 0;
  for (const [agency, ofAgency] of groupBy(keys, (key) => key.agency)) {
    const paths = JSON.stringify(ofAgency.map((key) => key.filePath));
    written += update.run({ ...values, paths, agency }).changes;
  }
  return written;
}
