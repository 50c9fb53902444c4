/**
 * Services that the library asks about but that this release does not have yet: AI, local model servers, jobs,
 * submissions and browser automation. Each answers as its service does while it has nothing to do. When one
 * arrives, its callers import the service itself and its lines go from here.
 */
import type { Database } from 'better-sqlite3';
import type { JobsPayload, SubmitSlotWait } from '../../common/events';
import type { ProcessingState } from '../../common/library/records';

// AI metadata generation

export function startAiBatchDirect(_paths: string[], stepId: string): void {
  throw new Error(`AI generation is not available (step ${stepId})`);
}

export function stopAiBatchDirect(): void {}

export function stopAllWatchers(): void {}

// Local model servers

export async function stopOurSpawnedLlamacpp(): Promise<void> {}

export async function stopOurSpawnedOllama(): Promise<void> {}

// Job coordinator and schedule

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

export function recoverOnStartup(): void {}

export function startWatchdog(_isActive: ActiveCheck): void {}

export function stopWatchdog(): void {}

export function broadcastJobEvent(): void {}

export function listJobs(): Pick<JobsPayload, 'jobs' | 'steps'> {
  return { jobs: [], steps: [] };
}

export function getPendingSubmitAgencies(): string[] {
  return [];
}

export function getSubmitSlotWaits(): SubmitSlotWait[] {
  return [];
}

// Submission core

/** The state of each file that belongs to queued or running work, keyed by the path as the caller wrote it. */
export function getProcessingStateForFiles(_paths: string[]): Map<string, ProcessingState> {
  return new Map();
}

export function startPipelineDirect(
  stepId: string,
  agency: string,
  _folder: string,
  _files: string[],
  _options: object,
): void {
  throw new Error(`Submission to ${agency} is not available (step ${stepId})`);
}

export function stopPipelineDirect(_agency: string): void {}

export function forceReleasePipeline(_agency: string): void {}

export function isPipelineActive(_agency: string): boolean {
  return false;
}

export function isSubmitSlotBusy(_agency: string): boolean {
  return false;
}

export function submitSlotWaitReason(_agency: string): SubmitSlotWait['reason'] | null {
  return null;
}

export function setSubmitSlotReleasedHook(_released: (() => void) | null): void {}

// Browser automation: launching Chrome, and recordings of what agencies answered

export interface ChromeProbe {
  platform: NodeJS.Platform;
  result: string;
  code?: string;
}

export async function probeChromeLaunchAtStartup(): Promise<ChromeProbe> {
  return { platform: process.platform, result: 'not-applicable' };
}

export function applyAgencyRecordingGateFromSettings(): void {}

export function setAgencyRecording(_on: boolean): void {}

export interface RecordingsSummary {
  files: number;
  bytes: number;
}

export async function summarizeAgencyRecordings(): Promise<RecordingsSummary> {
  return { files: 0, bytes: 0 };
}
