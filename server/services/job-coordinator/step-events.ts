import type { AiRecognitionResult } from '../../../common/ai/recognition';
import type { JobIntent, TaskType } from '../../../common/jobs/jobs';
import { getJob, type StepHead } from './store';

/* Tells listeners in this process that a step has ended, and how each file of an AI step went. */

export type StepEnd = { status: 'done' | 'stopped' } | { status: 'error'; error: string };

export type StepEvent = { stepId: string; jobId: string; intent: JobIntent; type: TaskType } & (
  | ({ kind: 'step-terminal' } & StepEnd)
  | { kind: 'file-processing'; file: string }
  | { kind: 'file-completed'; file: string; result: AiRecognitionResult }
  | { kind: 'file-error'; file: string; error: string; code?: string }
);

const listeners = new Set<(event: StepEvent) => void>();

/** Gives what ends the subscription. */
export function subscribeToStepEvents(listener: (event: StepEvent) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function emitStepEvent(event: StepEvent): void {
  for (const listener of listeners) {
    try {
      listener(event);
    } catch {
      // A listener must never disturb the bookkeeping that tells it.
    }
  }
}

export function emitStepEnd({ id, jobId, type }: StepHead, end: StepEnd): void {
  const job = getJob(jobId);
  if (job) emitStepEvent({ kind: 'step-terminal', stepId: id, jobId, intent: job.intent, type, ...end });
}
