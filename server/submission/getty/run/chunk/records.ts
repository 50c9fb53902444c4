/* What a chunk leaves in the status tables and the history. */
import { clearStatus, commitBatch, gettyStoreRead } from '../../../../services/status-controller';
import { SUBMITTED_STATUSES } from '../../../../services/status-controller/statuses/status-rank';
import { placeNow } from '../../../../services/storage/moved-files';
import type { PipelineOptions } from '../../../core/agency';
import { type ChunkRow, recordChunk } from '../../../core/chunk-record';
import { emitBrowser, emitFile } from '../../../core/run-voice';
import type { TileInfo } from '../../portal/page/tiles';
import { type Chunk, entryNamed, failFile, type GettyChunkEntry, logRun, pathsOf } from '../run-state';

const NOT_CONFIRMED = 'not confirmed as "Awaiting review" after submit';

/** Stores the files that are in review and counts the others as failed. Gives the first. */
export function recordOutcome(
  options: Pick<PipelineOptions, 'folder' | 'runId' | 'runLog'>,
  chunk: Chunk,
  inReview: readonly TileInfo[],
  whyNot = NOT_CONFIRMED,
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
      failFile(chunk, entry, 'Not confirmed as Awaiting review');
    }
  }
  if (stored) emitBrowser(emit, `Stored ${stored.fileIdCount} Getty file IDs${chunk.label}`, 'submit');
  recordChunk({ ...options, agency: 'getty' }, buildGettyHistoryRecord(chunk, confirmed, whyNot));
  chunk.isRecorded = true;
  return confirmed;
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
  const { entries, gone = [] } = chunk;
  const unconfirmed = entries.filter((entry) => !confirmed.includes(entry));
  const failed = [...unconfirmed, ...gone];
  const error = [
    unconfirmed.length > 0 && `${unconfirmed.length} file(s) ${whyNot}`,
    gone.length > 0 && `${gone.length} file(s) renamed, moved or deleted before the upload`,
  ]
    .filter(Boolean)
    .join('; ');
  return {
    batch_type: chunk.contentType,
    file_count: entries.length + gone.length,
    submitted: confirmed.length,
    failed: failed.length,
    skipped: 0,
    started_at: chunk.startedAt,
    // Never an empty list: the history would offer to submit it again.
    ...(failed.length > 0 && { error, failed_files: pathsOf(failed) }),
  };
}
