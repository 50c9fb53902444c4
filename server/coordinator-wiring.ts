import { holdsType, type TaskType } from '../common/jobs/jobs';
import { isShortRequest, type ProcessingQueueTask } from '../common/jobs/queue';
import { isBatchActive, setBatchEndedHook, startAiBatchDirect, stopAiBatchDirect } from './ai/batch/batch';
import { hasBusReader } from './lib/http/event-bus';
import {
  broadcastJobEvent,
  endPagePartTurn,
  initCoordinator,
  isPagePartDue,
  type JobExecutor,
  setActivePipelineCheck,
  setSubmitSlotWaitProvider,
  settleLostTexts,
  tick,
  tickOnceThereIsRoom,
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

/** Not longer than Ollama keeps its model after a batch, or each part of a job would load it anew. */
const PAGE_TURN_MS = 2000;

let pageTurn: NodeJS.Timeout | undefined;
let isPageTurnOver = false;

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
  setBatchEndedHook(() => {
    // Each photo of a page may be followed by another one.
    clearTimeout(pageTurn);
    pageTurn = undefined;
    tick();
  });
  setLostTextsHook(settleLostTexts);
}

/** From the claim of a page on: its batch follows in a moment, and would be refused. */
function isAiTaken(): boolean {
  const isClaimed = ({ type, stepId, status }: ProcessingQueueTask) =>
    type === 'ai' && !stepId && holdsType(status);
  return isBatchActive() || listTasks(isClaimed).length > 0 || beginPageTurn();
}

/**
 * An open page gets a moment to claim a few photos, or they would wait until the last part of a job is done. After many
 * photos of Auto it gets one for the next part of a long request, too.
 */
function beginPageTurn(): boolean {
  // Right after an event was sent, nobody seems to read.
  if (pageTurn) return true;
  if (isPageTurnOver || !hasBusReader()) return false;
  const waiting = listTasks(({ type, stepId, status }) => type === 'ai' && !stepId && status === 'queued');
  const isTurnOfPage = waiting.some(isShortRequest) || (waiting.length > 0 && isPagePartDue());
  if (!isTurnOfPage) return false;
  pageTurn = setTimeout(endPageTurn, PAGE_TURN_MS).unref();
  return true;
}

/** The pass may start a part of a job although the page has claimed nothing. */
function endPageTurn(): void {
  pageTurn = undefined;
  isPageTurnOver = true;
  tickOnceThereIsRoom();
  isPageTurnOver = false;
  endPagePartTurn();
}

/** For the watchdog. One long video may keep the model busy for minutes without any progress to report. */
export function isRunActive(type: TaskType): boolean {
  return type === 'ai' ? isBatchActive() : isPipelineActive(type);
}
