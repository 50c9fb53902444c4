import type { TaskType } from '../common/jobs/jobs';
import { isBatchActive, setBatchEndedHook, startAiBatchDirect, stopAiBatchDirect } from './ai/batch/batch';
import {
  broadcastJobEvent,
  initCoordinator,
  type JobExecutor,
  setActivePipelineCheck,
  setSubmitSlotWaitProvider,
  tick,
} from './services/job-coordinator';
import { loadAgency } from './submission/agencies';
import {
  forceReleasePipeline,
  isPipelineActive,
  isSubmitSlotBusy,
  setAgencyLoader,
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
export function wireJobCoordinator(): void {
  setAgencyLoader(loadAgency);
  initCoordinator(executor, broadcastJobEvent);
  // Also busy with work that a page has started by itself; a step waits for that instead of being refused.
  setActivePipelineCheck((type) => (type === 'ai' ? isBatchActive() : isSubmitSlotBusy(type)));
  setSubmitSlotWaitProvider(submitSlotWaitReason);
  // A run that was released by force may settle much later; only then can the step behind it start.
  setSubmitSlotReleasedHook(tick);
  setBatchEndedHook(tick);
}

/** For the watchdog. One long video may keep the model busy for minutes without any progress to report. */
export function isRunActive(type: TaskType): boolean {
  return type === 'ai' ? isBatchActive() : isPipelineActive(type);
}
