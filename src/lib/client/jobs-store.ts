import { useSyncExternalStore } from 'react';
import { TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import type { JobsPayload } from '../../../common/events';
import { createStore, type Store, useField } from '../view/store';
import { onServerEventsError, subscribeServerEvents } from './event-bus';

const NOBODY: ReadonlySet<string> = new Set();

interface JobsState {
  /** Agencies with a submission that waits for AI work of its job. */
  pendingAgencies: readonly string[];
  /** Kinds of steps, other than AI, that run or are stopping. */
  runningStepTypes: readonly string[];
  /** Agencies whose next run waits until the one before has closed. */
  slotWaitAgencies: ReadonlySet<string>;
}

const EMPTY: JobsState = { pendingAgencies: [], runningStepTypes: [], slotWaitAgencies: NOBODY };

const received = createStore(EMPTY);

/** Follows the server from the first reader on. */
export const jobs: Store<JobsState> = {
  ...received,
  subscribe(listener) {
    attach();
    return received.subscribe(listener);
  },
};

export const usePendingAgencies = () => useField(jobs, 'pendingAgencies');
export const useRunningStepTypes = () => useField(jobs, 'runningStepTypes');
export const useSlotWaitAgencies = () => useField(jobs, 'slotWaitAgencies');
export const useIsStepRunning = (type: string) =>
  useSyncExternalStore(jobs.subscribe, () => jobs.get().runningStepTypes.includes(type));

let isAttached = false;

function attach(): void {
  if (isAttached) return;
  isAttached = true;
  subscribeServerEvents('jobs', applyJobsFrame);
  // Nothing may look busy for as long as the server cannot be asked.
  onServerEventsError(() => received.set(EMPTY));
}

/**
 * Frames come with every step of progress, so a value is replaced only when its content differs: readers render
 * again when something that they show has changed, not before.
 */
function applyJobsFrame(payload: Partial<JobsPayload> | null | undefined): void {
  const { pendingAgencies, steps, slotWaits } = payload ?? {};
  const known = received.get();
  received.set({
    ...(Array.isArray(pendingAgencies) && {
      pendingAgencies: keepIfSame(known.pendingAgencies, pendingAgencies),
    }),
    ...(Array.isArray(steps) && {
      runningStepTypes: keepIfSame(known.runningStepTypes, runningTypes(steps)),
    }),
    ...(Array.isArray(slotWaits) && {
      slotWaitAgencies: keepSetIfSame(known.slotWaitAgencies, waitingForSlot(slotWaits)),
    }),
  });
}

function runningTypes(steps: readonly { type?: unknown; status?: unknown }[]): string[] {
  const running = steps.filter(({ status }) => status === 'running' || status === 'stopping');
  const types = running.map(({ type }) => type).filter((type) => typeof type === 'string' && type !== 'ai');
  return [...new Set(types as string[])];
}

function waitingForSlot(slotWaits: readonly ({ agency?: unknown; reason?: unknown } | null)[]): string[] {
  const waiting = slotWaits.filter((wait) => wait?.reason === 'previous-run-closing');
  return TRACKED_AGENCIES.filter((agency) => waiting.some((wait) => wait?.agency === agency));
}

function keepIfSame(stored: readonly string[], received: readonly string[]): readonly string[] {
  return received.join() === stored.join() ? stored : received;
}

function keepSetIfSame(stored: ReadonlySet<string>, received: readonly string[]): ReadonlySet<string> {
  if (received.join() === [...stored].join()) return stored;
  return received.length ? new Set(received) : NOBODY;
}
