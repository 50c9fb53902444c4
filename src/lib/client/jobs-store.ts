import { useSyncExternalStore } from 'react';
import type { JobsPayload } from '../../../common/events';
import { onServerEventsError, subscribeServerEvents } from './event-bus';

const NOBODY: ReadonlySet<string> = new Set();
const SLOT_AGENCIES = ['adobe', 'getty', 'shutterstock'];

interface JobsState {
  /** Agencies with a submission that waits for AI work of its job. */
  pendingAgencies: readonly string[];
  /** Kinds of steps, other than AI, that run or are stopping. */
  runningStepTypes: readonly string[];
  /** Agencies whose next run waits until the one before has closed. */
  slotWaitAgencies: ReadonlySet<string>;
}

const EMPTY: JobsState = { pendingAgencies: [], runningStepTypes: [], slotWaitAgencies: NOBODY };

let state = EMPTY;
let attached = false;
const listeners = new Set<() => void>();

export const usePendingAgencies = () => useSyncExternalStore(subscribe, () => state.pendingAgencies);
export const useRunningStepTypes = () => useSyncExternalStore(subscribe, () => state.runningStepTypes);
export const useSlotWaitAgencies = () => useSyncExternalStore(subscribe, () => state.slotWaitAgencies);
export const useIsStepRunning = (type: string) =>
  useSyncExternalStore(subscribe, () => state.runningStepTypes.includes(type));

/**
 * Takes over what a `jobs` frame says. Frames come with every step of progress, so a value is replaced only
 * when its content differs: readers render again when something that they show has changed, not before.
 */
export function applyJobsFrame(payload: Partial<JobsPayload> | null | undefined): void {
  if (!payload) return;
  const { pendingAgencies, steps, slotWaits } = payload;
  replaceState({
    pendingAgencies: Array.isArray(pendingAgencies)
      ? keepIfSame(state.pendingAgencies, pendingAgencies)
      : state.pendingAgencies,
    runningStepTypes: Array.isArray(steps)
      ? keepIfSame(state.runningStepTypes, runningTypes(steps))
      : state.runningStepTypes,
    slotWaitAgencies: Array.isArray(slotWaits)
      ? keepSetIfSame(state.slotWaitAgencies, waitingForSlot(slotWaits))
      : state.slotWaitAgencies,
  });
}

function subscribe(listener: () => void): () => void {
  if (!attached) {
    attached = true;
    subscribeServerEvents('jobs', applyJobsFrame);
    // Nothing may look busy for as long as the server cannot be asked.
    onServerEventsError(() => {
      const { pendingAgencies, runningStepTypes, slotWaitAgencies } = state;
      if (pendingAgencies.length || runningStepTypes.length || slotWaitAgencies.size) replaceState(EMPTY);
    });
  }
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function replaceState(next: JobsState): void {
  const changed =
    next.pendingAgencies !== state.pendingAgencies ||
    next.runningStepTypes !== state.runningStepTypes ||
    next.slotWaitAgencies !== state.slotWaitAgencies;
  if (!changed) return;
  state = next;
  for (const listener of listeners) listener();
}

function runningTypes(steps: readonly { type?: unknown; status?: unknown }[]): string[] {
  const running = steps.filter(({ status }) => status === 'running' || status === 'stopping');
  const types = running.map(({ type }) => type).filter((type) => typeof type === 'string' && type !== 'ai');
  return [...new Set(types as string[])];
}

function waitingForSlot(slotWaits: readonly ({ agency?: unknown; reason?: unknown } | null)[]): string[] {
  const waiting = slotWaits.filter((wait) => wait?.reason === 'previous-run-closing');
  return SLOT_AGENCIES.filter((agency) => waiting.some((wait) => wait?.agency === agency));
}

function keepIfSame(stored: readonly string[], received: readonly string[]): readonly string[] {
  return received.join() === stored.join() ? stored : received;
}

function keepSetIfSame(stored: ReadonlySet<string>, received: readonly string[]): ReadonlySet<string> {
  if (received.join() === [...stored].join()) return stored;
  return received.length ? new Set(received) : NOBODY;
}
