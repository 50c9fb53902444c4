/*
 * Two Chromes on one profile destroy its sign-ins. Different flows therefore queue behind the profile's lock, and
 * one flow that is asked for twice runs once. The flow guard always wraps the lock, never the reverse.
 */
import type {
  BrowserAgency,
  BrowserLockEvent,
  BrowserLockFlow,
  BrowserLockState,
} from '../../../common/agencies/browser';
import { errorText } from '../../lib/error-text';
import { createFlights, createKeyedQueue } from '../../lib/turns/one-flight';
import { broadcast } from '../../services/status-controller/broadcast';
import { logBrowser } from './log';
import { deleteIfDiscarded, resolveProfileDir } from './profiles';

export interface LockHolder {
  agency: BrowserAgency;
  flow: BrowserLockFlow;
}

/** A text key, as the whole message of the refusal. */
export const FLOW_IN_FLIGHT_ERROR = 'submit.previousRunClosing';

const locks = createKeyedQueue();
const flows = createFlights<unknown>();

/**
 * Runs the body when all who asked earlier have finished. The lock counts as held from this call on. It is not
 * re-entrant: a body that asks for its own profile again waits for ever.
 */
export function withProfileLock<Result>(
  profile: string,
  body: () => Promise<Result>,
  { agency, flow }: LockHolder,
): Promise<Result> {
  const key = lockKey(profile);
  const holder = { profileDir: resolveProfileDir(profile), agency, flow };
  const queuePosition = locks.size(key);
  const held = locks.run(key, async () => {
    try {
      announce({ lockState: 'running', ...holder });
      await deleteIfDiscarded(profile);
      return await body();
    } finally {
      announce({ lockState: 'idle', ...holder });
    }
  });
  if (queuePosition > 0) announce({ lockState: 'queued', ...holder, queuePosition });
  return held;
}

/** Whether a flow runs on the profile or waits for it. */
export function isProfileLockHeld(profile: string): boolean {
  return locks.size(lockKey(profile)) > 0;
}

export function assertProfileLockHeld(profile: string): void {
  if (!isProfileLockHeld(profile)) throw new TypeError(`The profile ${profile} is used without its lock`);
}

/** Tells the pages what the holder is doing. Neither takes nor releases the lock. */
export function signalLockState(
  lockState: BrowserLockState,
  { agency, flow, profileDir }: LockHolder & { profileDir: string },
): void {
  announce({ lockState, profileDir, agency, flow });
}

/** `name` is the flow's, unless one flow has two kinds that must not share a result. */
export function flowKey(profile: string, name: string): string {
  return `${profile}|${name}`;
}

/** A second caller shares the first one's result or error; its own `run` is never called. */
export function dedupedFlow<Result>(key: string, run: () => Promise<Result>): Promise<Result> {
  return flows.join(key, run) as Promise<Result>;
}

/** A second caller is refused. */
export function exclusiveFlow<Result>(key: string, run: () => Promise<Result>): Promise<Result> {
  return isInflight(key) ? Promise.reject(new Error(FLOW_IN_FLIGHT_ERROR)) : dedupedFlow(key, run);
}

export function isInflight(key: string): boolean {
  return flows.has(key);
}

function lockKey(profile: string): string {
  return resolveProfileDir(profile).toLowerCase();
}

/** The events only inform: a listener that fails must cost no flow its turn or its result. */
function announce(event: Omit<BrowserLockEvent, 'type'>): void {
  try {
    broadcast({ type: 'browser-lock', ...event });
  } catch (error) {
    logBrowser(`Could not announce the lock state ${event.lockState}: ${errorText(error)}`);
  }
}
