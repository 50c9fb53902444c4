import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { Job, SubmitSlotWait, TaskType } from '../../../common/jobs/jobs';

/** What the coordinator is handed at the start. It stands below the work that it drives, and imports none of it. */

/** A start returns at once. Its run then reports exactly one end; a refused start reports before it returns. */
export interface JobExecutor {
  /** Gets full paths. */
  startAiBatch(stepId: string, files: string[]): void;
  startSubmissionPipeline(
    stepId: string,
    agency: TrackedAgency,
    folder: string,
    files: string[],
    options: Job['options'],
  ): void;
  stopAiBatch(): void;
  stopSubmissionPipeline(agency: TrackedAgency): void;
  /** Frees the slot without waiting for the run's end. */
  forceReleasePipeline(agency: TrackedAgency): void;
}

export type ActiveCheck = (type: TaskType) => boolean;
type SlotWaitProvider = (agency: TrackedAgency) => SubmitSlotWait['reason'] | null;

let given: { executor: JobExecutor; broadcast: () => void } | null = null;
let suspended = false;
let busyCheck: ActiveCheck | null = null;
let slotWaitProvider: SlotWaitProvider | null = null;

export function initCoordinator(executor: JobExecutor, broadcast: () => void): void {
  given = { executor, broadcast };
  suspended = false;
}

/**
 * The program ends, and stops its runs. That is not the user's Stop: from now on their reports are ignored and
 * nothing starts, so the next start finds the jobs as they are now and offers to resume them.
 */
export function suspendCoordinator(): void {
  suspended = true;
}

export function isSuspended(): boolean {
  return suspended;
}

/** A type that is busy starts no step. Whoever keeps it busy runs the pass when that is over. */
export function setActivePipelineCheck(check: ActiveCheck | null): void {
  busyCheck = check;
}

export function setSubmitSlotWaitProvider(provider: SlotWaitProvider | null): void {
  slotWaitProvider = provider;
}

export function wiring(): NonNullable<typeof given> {
  if (!given) throw new Error('Coordinator not initialized. Call initCoordinator() first.');
  return given;
}

export const isBusy: ActiveCheck = (type) => busyCheck?.(type) ?? false;
export const slotWaitReason: SlotWaitProvider = (agency) => slotWaitProvider?.(agency) ?? null;
