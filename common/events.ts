/** The three kinds of live news that share the page's one event stream. */
export type BusChannel = 'jobs' | 'folders' | 'status';

/** One frame of GET /api/events. */
export interface BusEnvelope<Payload extends object = object> {
  channel: BusChannel;
  type: string;
  payload: Payload;
}

/** An agency whose next queued submission waits for an earlier run that is still closing. */
export interface SubmitSlotWait {
  agency: string;
  reason: 'previous-run-closing';
}

/** Payload of `jobs:snapshot` and `jobs:changed`. */
export interface JobsPayload {
  jobs: object[];
  steps: object[];
  pendingAgencies: string[];
  slotWaits: SubmitSlotWait[];
}

/** Payload on the channel `folders`; the event repeats its type, since it also has a stream of its own. */
export type FolderEvent =
  { type: 'folder:changed'; parentPath: string } | { type: 'folder:new-detected'; folders: string[] };

/** Payload on the channel `status`: what changed, and whatever else its type carries. */
export interface StatusEvent {
  type: string;
  [detail: string]: unknown;
}
