import { errorText } from '../../../../lib/error-text';
import { debugError } from '../../../../lib/logger/debug-log';
import {
  commitBatch,
  upsertApprovedWithDates,
  upsertRejectedIncremental,
} from '../../../../services/status-controller';
import type { Holder } from '../../../../services/storage/moved-files';
import { emitBrowser } from '../../../core/run-voice';
import type { BatchFiles } from '../../portal/batch-files';
import { log, TAG } from '../../portal/log';
import type { Chunk, Run, ShutterstockRunRow } from '../run-state';

type SentChunk = Omit<Chunk, 'rows'> & { rows: Pick<ShutterstockRunRow, 'filename' | 'absPath'>[] };

/** Stores what the portal took. A file whose id it has not told is submitted all the same, or it would go twice. */
export function commitChunk(
  { agency, emit, summary }: Run,
  chunk: SentChunk,
  files: BatchFiles,
  holder?: Holder,
): void {
  const { labelPrefix: label } = chunk;
  const taken = chunk.rows.filter(({ filename }) => files.get(filename)?.state === 'submitted');
  if (taken.length === 0) {
    log(`${label}WARNING: submittedPaths is empty — commitBatch skipped`);
    return;
  }
  const fileIdEntries = taken.flatMap(({ filename, absPath }) => {
    const fileId = files.get(filename)?.outcome?.mediaId;
    return fileId ? { filePath: absPath, fileId } : [];
  });
  const withoutId = taken.length - fileIdEntries.length;
  if (withoutId > 0)
    log(`${label}${withoutId} files submitted but no Shutterstock ID returned — stored without one`);

  const filePaths = taken.map(({ absPath }) => absPath);
  const { statusCount, fileIdCount } = commitBatch({
    agency,
    filePaths,
    status: 'submitted',
    fileIdEntries,
    holder,
  });
  summary.submitted += taken.length;
  log(`${label}commitBatch: ${statusCount} status, ${fileIdCount} fileIds`);
  emitBrowser(emit, `${label}Stored ${fileIdCount} file IDs in database.`);

  // Only now: a verdict finds its file by the id. The next approval check would not count these as new.
  const outcomes = [...files.values()].flatMap(({ outcome }) => outcome ?? []);
  const withStatus = (status: string) => outcomes.filter((outcome) => outcome.status === status);
  const rejected = withStatus('rejected').map(({ mediaId, reasons, uploadedDate, reviewDate }) => ({
    fileId: mediaId,
    detail: {
      reason: reasons.join(',') || null,
      dateSubmitted: uploadedDate || null,
      dateReviewed: reviewDate,
    },
  }));
  const approved = withStatus('approved').map(({ mediaId, reviewDate }) => ({
    fileId: mediaId,
    reviewDatetime: reviewDate,
  }));
  recordVerdicts(chunk, 'rejected', rejected, upsertRejectedIncremental);
  recordVerdicts(chunk, 'approved', approved, upsertApprovedWithDates);
}

function recordVerdicts<Entry>(
  { labelPrefix, mediaType }: SentChunk,
  verdict: string,
  entries: Entry[],
  store: (entries: Entry[], newCount: number, mediaType: Chunk['mediaType']) => unknown,
): void {
  if (entries.length === 0) return;
  try {
    store(entries, entries.length, mediaType);
    log(`${labelPrefix}recorded ${entries.length} ${verdict}-on-submit verdict(s)`);
  } catch (error) {
    debugError(TAG, `Failed to record ${verdict}-on-submit verdicts: ${errorText(error)}`);
  }
}
