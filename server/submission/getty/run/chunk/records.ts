/* What a chunk leaves in the status tables and the history. */
import { groupBy } from '../../../../../common/group-by';
import { ABORTED_ERROR } from '../../../../../common/jobs/history';
import { clearStatus, commitBatch, gettyStoreRead } from '../../../../services/status-controller';
import { SUBMITTED_STATUSES } from '../../../../services/status-controller/statuses/status-rank';
import { placeNow } from '../../../../services/storage/moved-files';
import { getSetting } from '../../../../services/storage/settings';
import type { PipelineOptions } from '../../../core/agency';
import { type ChunkRow, recordChunk } from '../../../core/chunk-record';
import { emitBrowser, emitFile } from '../../../core/run-voice';
import type { TileInfo } from '../../portal/page/tiles';
import { closeOtherSubmits } from '../../readers/noted-submits';
import { NO_COUNTRY } from '../metadata/readiness';
import { type Chunk, entryNamed, failFile, type GettyChunkEntry, logRun, pathsOf } from '../run-state';

const NOT_CONFIRMED = 'not confirmed as "Awaiting review"';
const COUNTRY_ADVICE =
  'Getty lacks the country of some files: enter a Default Country in Settings → General, and submit again.';

type RowOptions = Pick<PipelineOptions, 'folder' | 'runId' | 'runLog'>;

/** Stores the files that are in review and counts the others as failed. Gives the first. */
export function recordOutcome(
  options: RowOptions,
  chunk: Chunk,
  inReview: readonly TileInfo[],
  whyNot = `${NOT_CONFIRMED} after submit`,
): GettyChunkEntry[] {
  const { emit, entries, batchId } = chunk;
  const fileIdEntries = inReview.flatMap(({ filename, id }) => {
    const entry = entryNamed(chunk, filename);
    return entry ? [{ filePath: entry.absPath, fileId: id }] : [];
  });
  const confirmed = entries.filter(({ absPath }) =>
    fileIdEntries.some(({ filePath }) => filePath === absPath),
  );

  const filePaths = pathsOf(confirmed);
  const stored =
    filePaths.length > 0 &&
    commitBatch({ agency: 'getty', filePaths, status: 'submitted', fileIdEntries, batchId });
  for (const entry of entries) {
    if (confirmed.includes(entry)) {
      if (chunk.failed.delete(entry.absPath)) chunk.summary.failed--;
      chunk.summary.submitted++;
      emitFile(emit, entry.file, 'stamped');
    } else {
      logRun(`Not confirmed as Awaiting review: ${entry.file}`);
      // After a click the field may have come by then.
      const missing = chunk.clicked.includes(entry) ? undefined : chunk.missing.get(entry.absPath);
      // No setting helps when Getty was told one.
      if (missing?.includes(NO_COUNTRY) && !entry.country && !getSetting('defaultCountry'))
        chunk.summary.advice ??= COUNTRY_ADVICE;
      const reason = missing ? `Not submitted — ${missing}` : 'Not confirmed as Awaiting review';
      failFile(chunk, entry, chunk.heldBack.get(entry.absPath) ?? reason);
    }
  }
  if (stored) emitBrowser(emit, `Stored ${stored.fileIdCount} Getty file IDs${chunk.label}`, 'submit');
  closeOtherSubmits(batchId, filePaths, 'getty');
  writeRow(options, chunk, buildGettyHistoryRecord(chunk, confirmed, whyNot));
  return confirmed;
}

/** Of a chunk that ends before its outcome is known. What a stop cuts off has not failed, but can be sent again. */
export function recordBrokenOff(options: RowOptions, chunk: Chunk, reason: string): void {
  const isStopped = chunk.signal.aborted;
  if (!isStopped) for (const entry of chunk.entries) failFile(chunk, entry, reason);
  const row = buildGettyHistoryRecord(chunk, [], `${NOT_CONFIRMED} — ${reason}`);
  writeRow(options, chunk, isStopped ? { ...row, error: ABORTED_ERROR } : row);
}

function writeRow(options: RowOptions, chunk: Chunk, row: ChunkRow): void {
  recordChunk({ ...options, agency: 'getty' }, row);
  chunk.isRecorded = true;
}

/** For files that this batch has lost. The record of an earlier submission, which was forced again, stays. */
export function clearOwnStatus(batchId: string, lost: readonly string[]): void {
  const paths = lost.map((path) => placeNow('getty', path));
  const stored = gettyStoreRead.getStatusForFiles(paths);
  const own = paths.filter((path) => {
    const record = stored.get(path);
    if (!record) return false;
    return record.batchId ? record.batchId === batchId : !SUBMITTED_STATUSES.has(record.status);
  });
  if (own.length > 0) clearStatus('getty', own);
}

function buildGettyHistoryRecord(
  chunk: Chunk,
  confirmed: readonly GettyChunkEntry[],
  whyNot: string,
): ChunkRow {
  const { entries, leftOut } = chunk;
  const unconfirmed = entries.filter((entry) => !confirmed.includes(entry));
  const failed = [...unconfirmed, ...leftOut.keys()];
  const causes = groupBy(failed, (entry) => {
    const unready = leftOut.get(entry);
    if (unready) return `not uploaded — ${unready}`;
    const held = chunk.heldBack.get(entry.absPath);
    return held ? `held back — ${held}` : whyNot;
  });
  const reasons = failed.flatMap(({ absPath }) => {
    const detail = chunk.failed.get(absPath);
    return detail ? [[absPath, { kind: 'metadata-excluded', detail }] as const] : [];
  });
  return {
    batch_type: chunk.contentType,
    files: pathsOf([...entries, ...leftOut.keys()]),
    submitted: confirmed.length,
    failed: failed.length,
    skipped: 0,
    started_at: chunk.startedAt,
    // Never an empty list: the history would offer to submit it again.
    ...(failed.length > 0 && {
      error: causes.map(([why, files]) => `${files.length} file(s) ${why}`).join('; '),
      failed_files: pathsOf(failed),
      failure_reasons: Object.fromEntries(reasons),
    }),
  };
}
