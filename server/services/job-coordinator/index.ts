/*
 * The job coordinator: what a user asks for becomes a stored job of steps, of which one of each type runs at a
 * time. This is its door; `pass.ts` is where it decides.
 */

export { settleLostTexts } from './ai-dependents';
export {
  countStillSent,
  leaveOutUnscheduled,
  onStepCompleted,
  onStepError,
  onStepProgress,
  onStepStopped,
  onStepStopping,
  removeJobStep,
  stopAutoJobs,
  stopJob,
  stopJobs,
  stopSubmissionsOf,
} from './coordinator';
export { createJob, createJobs, createJobWithCoverage } from './creation';
export { addJobsSubscriber, broadcastJobEvent, readJobsPayload, readLiveJobs } from './jobs-frame';
export { endPagePartTurn, isPagePartDue, tick, tickOnceThereIsRoom } from './pass';
export { cancelAgencyQueuedSteps, cancelStepOfTask } from './queue-bridge/step-cancels';
export {
  discardInterruptedJobs,
  getInterruptedJobs,
  recoverOnStartup,
  resumeInterruptedJobs,
} from './recovery';
export { reportPortalRefusal } from './refusals/portal-refusal-latch';
export {
  initCoordinator,
  type JobExecutor,
  setActivePipelineCheck,
  setSubmitSlotWaitProvider,
  suspendCoordinator,
} from './setup';
export { emitStepEvent, type StepEvent, subscribeToStepEvents } from './step-events';
export {
  clearFinishedJobs,
  getActiveJobs,
  getJob,
  getJobOfStep,
  getStep,
  getStepsForJob,
  keepToDryRun,
} from './store';
export { startWatchdog, stopWatchdog } from './watchdog';
