import type { Database } from 'better-sqlite3';
import type { JobsPayload } from '../../../common/events';
import type { SubmitSlotWait } from '../../../common/jobs/jobs';

// Not built yet: the job coordinator. Until then this answers as if there were nothing to do.

/** How the coordinator starts and stops the work of its steps: direct calls, never requests to our own API. */
export interface JobExecutor {
  startAiBatch(stepId: string, files: string[]): void;
  startSubmissionPipeline(
    stepId: string,
    agency: string,
    folder: string,
    files: string[],
    options: object,
  ): void;
  stopAiBatch(): void;
  stopSubmissionPipeline(agency: string): void;
  forceReleasePipeline(agency: string): void;
}

/** Whether work of this step type ("ai", or an agency) holds its slot. */
export type ActiveCheck = (stepType: string) => boolean;

export function initCoordinator(_db: Database, _executor: JobExecutor, _broadcast: () => void): void {}

export function setActivePipelineCheck(_check: ActiveCheck | null): void {}

export function setSubmitSlotWaitProvider(
  _reasonOf: (agency: string) => SubmitSlotWait['reason'] | null,
): void {}

export function tick(): void {}

export function broadcastJobEvent(): void {}

export function listJobs(): Pick<JobsPayload, 'jobs' | 'steps'> {
  return { jobs: [], steps: [] };
}

export function getPendingSubmitAgencies(): SubmitSlotWait['agency'][] {
  return [];
}

export function getSubmitSlotWaits(): SubmitSlotWait[] {
  return [];
}
