/* What the processing queue and the job coordinator hear of a batch. */
import type { BatchProgress } from '../../../common/ai/batch';
import type { Job } from '../../../common/jobs/jobs';
import {
  emitStepEvent,
  getJobOfStep,
  onStepCompleted,
  onStepError,
  onStepProgress,
  onStepStopped,
} from '../../services/job-coordinator';
import {
  markFileCompleted,
  onTaskFinished,
  setCurrentFile,
} from '../../services/status-controller/queue/processing-queue';
import { placeNow } from '../../services/storage/moved-files';
import { BATCH_HOLDER } from '../core/batch-state';

/**
 * Tells what the submissions behind the batch may send: never the files that got no texts from it, and nothing at
 * all after a stop.
 */
export type BatchEnd =
  | { outcome: 'stopped' }
  | { outcome: 'completed'; undescribed: string[] }
  | {
      outcome: 'failed';
      undescribed: string[];
      error: string;
      /**
       * The AI has failed, not its photos, and a page shows it to somebody. With nobody there, each part of a job is
       * tried: the model may be back by then.
       */
      endsJob: boolean;
    };

export interface Reporter {
  frame(frame: BatchProgress): void;
  end(end: BatchEnd): void;
}

export function createReporter(stepId: string | undefined, { withStepEvents = false }): Reporter {
  const job = stepId && withStepEvents ? getJobOfStep(stepId) : undefined;
  return {
    frame(frame) {
      const { status, currentFile, completedFiles: completed, totalFiles: total } = frame;
      if (!currentFile) return;
      // Queue and jobs know it by the name that it has now.
      const place = placeNow(BATCH_HOLDER, currentFile);
      if (status === 'processing') setCurrentFile('ai', place);
      if (status === 'completed') markFileCompleted('ai', place);
      if (!stepId) return;
      if (status === 'completed') onStepProgress(stepId, { completed, total }, place);
      if (job) emitFileEvent(stepId, job, frame);
    },
    end(end) {
      // No page need be reading the stream, and then the card is the only place that can tell of a failure.
      if (end.outcome === 'stopped') {
        onTaskFinished('ai', undefined, stepId, { stopped: true });
        if (stepId) onStepStopped(stepId);
        return;
      }
      const { undescribed } = end;
      onTaskFinished('ai', end.outcome === 'failed' ? end.error : undefined, stepId, { undescribed });
      if (!stepId) return;
      if (end.outcome === 'completed') onStepCompleted(stepId, undescribed);
      else onStepError(stepId, end.error, undescribed, end.endsJob);
    },
  };
}

function emitFileEvent(stepId: string, job: Job, frame: BatchProgress): void {
  const { status, currentFile: file, result, code, detail, error = 'Unknown error' } = frame;
  const about = { stepId, jobId: job.id, intent: job.intent, type: 'ai', file } as const;
  if (status === 'processing') emitStepEvent({ ...about, kind: 'file-processing' });
  if (status === 'completed' && result) emitStepEvent({ ...about, kind: 'file-completed', result });
  if (status === 'error') emitStepEvent({ ...about, kind: 'file-error', error: detail ?? error, code });
}
