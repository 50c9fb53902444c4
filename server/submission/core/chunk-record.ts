import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { FailureKind, FailureReason } from '../../../common/jobs/failure-reasons';
import { NOT_SUBMITTED_MESSAGE } from '../../../common/jobs/schedule-sentences';
import { errorText } from '../../lib/error-text';
import { debugError } from '../../lib/logger/debug-log';
import { insertSubmissionHistory, type NewHistoryRecord } from '../../services/schedule/submission-history';
import { placeNow } from '../../services/storage/moved-files';
import { LOG_TAGS, type RunLog } from './run-log';

/** What all history rows of one run have in common. */
export interface RecordingRun {
  agency: TrackedAgency;
  folder: string;
  runId?: string;
  runLog?: RunLog;
}

export interface ChunkRow
  extends Omit<NewHistoryRecord, 'agency' | 'folder' | 'runId' | 'log' | 'completed_at' | 'file_count'> {
  /** All of them, whatever became of them. */
  files: readonly string[];
}

/**
 * Writes the history row of a chunk that ends now. To be called after its statuses are committed: a submission
 * later than a limit refusal counts as proof that the limit is over. A failed write is only logged, with `what`
 * was to be recorded: it must never read as a failure of the chunk.
 */
export function recordChunk(
  run: RecordingRun,
  { files, ...row }: ChunkRow,
  what = 'submission history',
): void {
  const { agency, folder, runId, runLog } = run;
  for (const path of files) runLog?.recorded.add(path);
  // The history offers them to be sent again, when another file may have their name.
  const placed = (path: string) => placeNow(agency, path);
  const reasons = Object.entries(row.failure_reasons ?? {});
  try {
    const now = new Date();
    insertSubmissionHistory({
      duration_ms: Math.max(0, now.getTime() - Date.parse(row.started_at)),
      ...row,
      file_count: files.length,
      failed_files: row.failed_files?.map(placed),
      deferred_files: row.deferred_files?.map(placed),
      failure_reasons: Object.fromEntries(reasons.map(([path, reason]) => [placed(path), reason])),
      agency,
      folder: placed(folder),
      runId,
      log: runLog?.text(),
      completed_at: now.toISOString(),
    });
  } catch (error) {
    debugError(LOG_TAGS[agency], `Failed to record ${what}: ${errorText(error)}`);
  }
}

/**
 * With Auto Submit off, what a row counts as submitted only waits at the agency for its user. That comes before any
 * other error of the chunk, or the history would count it as in review.
 */
export function dryRunError(submitted: number, error?: string): string | undefined {
  return submitted > 0 ? NOT_SUBMITTED_MESSAGE : error;
}

/** The row of files that were refused before the upload, each for its own reason. */
export function refusedFields(
  files: readonly ({ absPath: string } & Pick<FailureReason, 'kind' | 'from' | 'detail'>)[],
) {
  return {
    files: files.map(({ absPath }) => absPath),
    submitted: 0,
    failed: files.length,
    skipped: 0,
    failed_files: files.map(({ absPath }) => absPath),
    failure_reasons: Object.fromEntries(
      files.map(({ absPath, kind, from, detail }) => [absPath, { kind, from, detail }]),
    ),
  } satisfies Partial<ChunkRow>;
}

/** The row of a chunk that was never attempted because the account is at its limit or refused. */
export function heldFields(paths: readonly string[], kind?: FailureKind) {
  return {
    files: paths,
    submitted: 0,
    failed: 0,
    skipped: paths.length,
    duration_ms: 0,
    deferred_files: [...paths],
    failure_reasons: kind && Object.fromEntries(paths.map((path) => [path, { kind }])),
  } satisfies Partial<ChunkRow>;
}
