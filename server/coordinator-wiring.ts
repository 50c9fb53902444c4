import type { Database } from 'better-sqlite3';
import { startAiBatchDirect, stopAiBatchDirect } from './ai/batch/batch';
import {
  broadcastJobEvent,
  initCoordinator,
  type JobExecutor,
  setActivePipelineCheck,
  setSubmitSlotWaitProvider,
  tick,
} from './services/job-coordinator/coordinator';
import {
  forceReleasePipeline,
  isSubmitSlotBusy,
  setSubmitSlotReleasedHook,
  startPipelineDirect,
  stopPipelineDirect,
  submitSlotWaitReason,
} from './submission/core/pipeline-runs';

const executor: JobExecutor = {
  startAiBatch: (stepId, files) => startAiBatchDirect(files, stepId),
  startSubmissionPipeline: startPipelineDirect,
  stopAiBatch: stopAiBatchDirect,
  stopSubmissionPipeline: stopPipelineDirect,
  forceReleasePipeline,
};

/** Joins the coordinator with the work it starts. The two know each other only through this place. */
export function wireJobCoordinator(db: Database): void {
  initCoordinator(db, executor, broadcastJobEvent);
  setActivePipelineCheck((stepType) => stepType !== 'ai' && isSubmitSlotBusy(stepType));
  setSubmitSlotWaitProvider(submitSlotWaitReason);
  // A run that was released by force may settle much later; only then can the step behind it start.
  setSubmitSlotReleasedHook(tick);
}
