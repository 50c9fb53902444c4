import type { SubmitSlotWait } from '../../../common/jobs/jobs';

// Not built yet: the runs to the agencies. Until then this answers as if there were nothing to do.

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
