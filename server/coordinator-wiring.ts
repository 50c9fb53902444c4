import { holdsType, type TaskType } from '../common/jobs/jobs';
import type { ProcessingQueueTask } from '../common/jobs/queue';
import { isBatchActive, setBatchEndedHook, startAiBatchDirect, stopAiBatchDirect } from './ai/batch/batch';
import {
  broadcastJobEvent,
  initCoordinator,
  type JobExecutor,
  setActivePipelineCheck,
  setSubmitSlotWaitProvider,
  settleLostTexts,
  tick,
} from './services/job-coordinator';
import { listTasks } from './services/status-controller/queue/processing-queue';
import { setLostTextsHook } from './services/status-controller/queue/waiting-submissions';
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
  setActivePipelineCheck((type) => (type === 'ai' ? isAiTaken() : isSubmitSlotBusy(type)));
  setSubmitSlotWaitProvider(submitSlotWaitReason);
  // A run that was released by force may settle much later; only then can the step behind it start.
  setSubmitSlotReleasedHook(tick);
  setBatchEndedHook(tick);
  setLostTextsHook(settleLostTexts);
}

/** From the claim of a page on: its batch follows in a moment, and would be refused. */
function isAiTaken(): boolean {
  const isClaimed = ({ type, stepId, status }: ProcessingQueueTask) =>
    type === 'ai' && !stepId && holdsType(status);
  return isBatchActive() || listTasks(isClaimed).length > 0;
}

/** For the watchdog. One long video may keep the model busy for minutes without any progress to report. */
export function isRunActive(type: TaskType): boolean {
  return type === 'ai' ? isBatchActive() : isPipelineActive(type);
}
