import { setImmediate as nextTurn } from 'node:timers/promises';
import type { TaskType } from '../common/jobs/jobs';
import {
  broadcastJobEvent,
  initCoordinator,
  onStepCompleted,
  onStepProgress,
} from '../server/services/job-coordinator';
import {
  markFileCompleted,
  onTaskFinished,
  setCurrentFile,
} from '../server/services/status-controller/queue/processing-queue';

/** Puts runs behind the coordinator that report as the real ones do, a file in each turn, and do nothing else. */
export function makeRunsInstant(): void {
  initCoordinator(
    {
      startAiBatch: (stepId, files) => void run('ai', stepId, files),
      startSubmissionPipeline: (stepId, agency, _folder, files) => void run(agency, stepId, files),
      stopAiBatch() {},
      stopSubmissionPipeline() {},
      forceReleasePipeline() {},
    },
    broadcastJobEvent,
  );
}

async function run(type: TaskType, stepId: string, files: string[]): Promise<void> {
  for (const [at, file] of files.entries()) {
    if (type === 'ai') setCurrentFile(type, file);
    await nextTurn();
    markFileCompleted(type, file);
    if (type === 'ai') onStepProgress(stepId, { completed: at + 1, total: files.length }, file);
  }
  onTaskFinished(type);
  onStepCompleted(stepId);
}
