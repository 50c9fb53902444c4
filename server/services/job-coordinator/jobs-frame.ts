import { TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import type { JobsPayload } from '../../../common/events';
import type { SubmitSlotWait } from '../../../common/jobs/jobs';
import { createAnnouncer } from '../../lib/announcer';
import { errorTrace } from '../../lib/error-text';
import { busEmit, hasBusSubscribers } from '../../lib/http/event-bus';
import { createAudience } from '../../lib/http/sse-channel';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { isSuspended, slotWaitReason } from './setup';
import { getPendingSubmitAgencies, listJobs, nextQueued } from './store';

/* The live jobs as the pages get them. */

const subscribers = createAudience();

/** Sends every later `jobs:changed` frame to the stream, until it closes. */
export const addJobsSubscriber = subscribers.join;

/** All that is known of them, down to their files. */
export function readLiveJobs() {
  return {
    ...listJobs(),
    pendingAgencies: getPendingSubmitAgencies(),
    slotWaits: getSubmitSlotWaits(),
  };
}

export function readJobsPayload(live = readLiveJobs()): JobsPayload {
  return {
    ...live,
    jobs: live.jobs.map(({ id, agency, status }) => ({ id, agency, status })),
    steps: live.steps.map(({ type, status }) => ({ type, status })),
  };
}

/** A frame tells of every live job and is asked for after each file, so changes share frames. */
export function broadcastJobEvent(): void {
  if (hasListeners()) announce();
}

const announce = createAnnouncer(() => {
  if (isSuspended() || !hasListeners()) return;
  try {
    const live = readLiveJobs();
    subscribers.tell({ type: 'jobs:changed', ...live });
    busEmit('jobs', { type: 'jobs:changed', payload: readJobsPayload(live) });
    const { jobs, steps, pendingAgencies } = live;
    const counts = `${jobs.length} jobs, ${steps.length} steps, ${pendingAgencies.length} pending agencies`;
    debugLog('jobs', `broadcastJobEvent: ${counts}, ${subscribers.size} subscribers`);
  } catch (error) {
    debugError('jobs', `broadcastJobEvent failed: ${errorTrace(error)}`);
  }
});

function hasListeners(): boolean {
  return subscribers.size > 0 || hasBusSubscribers();
}

function getSubmitSlotWaits(): SubmitSlotWait[] {
  return TRACKED_AGENCIES.flatMap((agency) => {
    const reason = slotWaitReason(agency);
    return reason && nextQueued(agency) ? [{ agency, reason }] : [];
  });
}
