import { groupBy } from '../../../common/group-by';
import { type ChunkFates, type FateColumns, fatesOf } from '../../../common/jobs/history';
import {
  FAILED_NO_DETAIL_MESSAGE,
  HISTORY_RECOVERY_WINDOW,
  heldMessage,
  LIMIT_REACHED_MESSAGE,
  NOT_SUBMITTED_MESSAGE,
  recoverMessageFromHistory,
  STOPPED_MESSAGE,
} from '../../../common/jobs/schedule-sentences';
import { errorText } from '../../lib/error-text';
import { debugError } from '../../lib/logger/debug-log';
import { getDb } from '../storage/database';
import { submittedAmong } from './already-submitted';
import { writeJobOutcome } from './scheduled-submissions';

/*
 * Carries the end of a job into the schedule rows that it was stamped on: "done" when the file reached the agency,
 * else the most exact reason that is known. Written rows are no longer firing, so the calls may follow each other.
 * Each writes at most `limit` rows, or else all, and answers how many.
 */

export function writebackStepError(jobId: string, message: string, limit?: number): number {
  return resolveScheduleRowsForJob(jobId, { stepError: message, fallback: FAILED_NO_DETAIL_MESSAGE }, limit);
}

/** To be called before the job is deleted: its row tells since when the history counts. */
export function writebackJobTerminal(
  jobId: string,
  kind: 'done' | 'error' | 'stopped',
  limit?: number,
): number {
  let fallback = kind === 'stopped' ? STOPPED_MESSAGE : FAILED_NO_DETAIL_MESSAGE;
  // With Auto Submit off the upload was all that was asked for.
  if (kind === 'done' && isDryRun(jobId)) fallback = NOT_SUBMITTED_MESSAGE;
  return resolveScheduleRowsForJob(jobId, { stepError: null, fallback }, limit);
}

interface JobEnd {
  stepError: string | null;
  fallback: string;
}

function resolveScheduleRowsForJob(jobId: string, end: JobEnd, limit = -1): number {
  const rows = getDb()
    .prepare<[string, number], { file_path: string; agency: string }>(
      `SELECT file_path, agency FROM scheduled_submissions WHERE status = 'firing' AND job_id = ? LIMIT ?`,
    )
    .all(jobId, limit);
  if (rows.length === 0) return 0;
  const since = jobRunWindowStart(jobId);

  return getDb().transaction(() => {
    let written = 0;
    for (const agency of new Set(rows.map((row) => row.agency))) {
      const paths = rows.filter((row) => row.agency === agency).map((row) => row.file_path);
      const submitted = new Set(orNothing(() => submittedAmong(agency, paths)));
      const explain = explainer(agency, since, end);
      const keys = paths.map((filePath) => ({ filePath, agency }));
      const byMessage = groupBy(keys, ({ filePath }) => (submitted.has(filePath) ? null : explain(filePath)));
      for (const [message, alike] of byMessage) written += writeJobOutcome(jobId, alike, message);
    }
    return written;
  })();
}

/** Their limit ends the whole run, and the files that it did not reach are not listed one by one. */
const RUN_ENDING_LIMIT_AGENCIES = ['adobe'];

function explainer(agency: string, since: string | null, { stepError, fallback }: JobEnd) {
  const newest = readChunks(agency, null);
  // A large run writes more records than the fixed window holds.
  const ofRun = since ? readChunks(agency, since) : newest;
  const limitEndedRun =
    since !== null && RUN_ENDING_LIMIT_AGENCIES.includes(agency) && ofRun.some((chunk) => chunk.limitHit);
  const heldByRunEndingLimit = (path: string) =>
    limitEndedRun && !ofRun.some((chunk) => chunk.isFailed(path));

  return (path: string): string =>
    heldMessage(ofRun, path) ||
    // Before the limit, whose record may be another job's.
    stepError ||
    (heldByRunEndingLimit(path) ? LIMIT_REACHED_MESSAGE : recoverMessageFromHistory(newest, path)) ||
    fallback;
}

/** Newest first: all since an instant, or else the newest few. */
function readChunks(agency: string, since: string | null): ChunkFates[] {
  return orNothing(() =>
    getDb()
      .prepare<object, FateColumns>(
        `SELECT error, limit_hit, failed_files, deferred_files, failure_reasons FROM submission_history
         WHERE agency = @agency AND (@since IS NULL OR datetime(completed_at) >= datetime(@since))
         ORDER BY datetime(completed_at) DESC, id DESC LIMIT @limit`,
      )
      .all({ agency, since, limit: since ? -1 : HISTORY_RECOVERY_WINDOW })
      .map(fatesOf),
  );
}

function jobRunWindowStart(jobId: string): string | null {
  const createdAt = getDb().prepare('SELECT created_at FROM jobs WHERE id = ?').pluck().get(jobId);
  return typeof createdAt === 'number' ? new Date(createdAt).toJSON() : null;
}

function isDryRun(jobId: string): boolean {
  const dryRun = getDb().prepare(
    `SELECT 1 FROM jobs WHERE id = ? AND CASE WHEN json_valid(options) THEN json_extract(options, '$.dryRun') END`,
  );
  return dryRun.get(jobId) !== undefined;
}

/** A look-up that throws would leave the rows firing for ever; a vaguer sentence is the lesser harm. */
function orNothing<Item>(read: () => Item[]): Item[] {
  try {
    return read();
  } catch (error) {
    debugError('jobs', `schedule write-back could not read: ${errorText(error)}`);
    return [];
  }
}
