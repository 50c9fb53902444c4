import type { FailureReason } from '../../../../../common/jobs/failure-reasons';
import { isVideoFile } from '../../../../services/sources/scanner';
import { type RecordingRun, recordChunk, refusedFields } from '../../../core/chunk-record';

export interface RejectedFile extends Pick<FailureReason, 'kind' | 'detail'> {
  absPath: string;
}

/** Files that cannot be sent belong to no chunk. Their rows carry no error: the run itself is not broken. */
export function recordRejectedFiles(
  run: RecordingRun,
  rejected: readonly RejectedFile[],
  startedAt: string,
): void {
  for (const type of ['photo', 'video']) {
    const files = rejected.filter(({ absPath }) => isVideoFile(absPath) === (type === 'video'));
    if (files.length === 0) continue;
    recordChunk(run, { batch_type: type, started_at: startedAt, ...refusedFields(files) }, 'rejected files');
  }
}
