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

/** The live jobs as the pages get them. */

const subscribers = createAudience();

/** Sends every later `jobs:changed` frame to the stream, until it closes. */
export const addJobsSubscriber = subscribers.join;

export function readJobsPayload(): JobsPayload {
  return {
    ...listJobs(),
    pendingAgencies: getPendingSubmitAgencies(),
    slotWaits: getSubmitSlotWaits(),
  };
}

/** A frame holds every file of every live job and is asked for after each file, so changes share frames. */
export function broadcastJobEvent(): void {
  if (hasListeners()) announce();
}

const announce = createAnnouncer(() => {
  if (isSuspended() || !hasListeners()) return;
  try {
    const payload = readJobsPayload();
    subscribers.tell({ type: 'jobs:changed', ...payload });
    busEmit('jobs', { type: 'jobs:changed', payload });
    const { jobs, steps, pendingAgencies } = payload;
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
