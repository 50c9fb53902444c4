/* The checks under way. Who asks for one that runs already listens to it. */
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type {
  ApprovalCheckRequest,
  ApprovalCheckStatus,
  PageRange,
  Verdict,
} from '../../../../common/agencies/approvals';
import { errorText } from '../../../lib/error-text';
import type { EventStream } from '../../../lib/http/sse-channel';
import { debugError } from '../../../lib/logger/debug-log';
import { createRunSlots, type RunEnd } from '../../../lib/turns/run-slot';
import { getSetting, setSetting } from '../../../services/storage/settings';
import type { ApprovalRun } from './approval-check';
import { checkApproval, fetchApproval } from './approval-check';

type Source = Pick<ApprovalRun, 'agency' | 'readers'>;

/** A full check's key is its agency; a single list's has the verdict behind it. */
const slots = createRunSlots<{ listeners: number; ended?: Promise<RunEnd> }>();

/** A stopped run may take long to close its browser. Who joined it would be told that there is nothing new. */
function defersBehindStopped(key: string, stream: EventStream, start: () => void): boolean {
  const run = slots.current(key);
  if (!run?.signal.aborted) return false;
  void run.state.ended?.then((end) => (end === 'own' && !stream.closed ? start() : stream.end()));
  return true;
}

/** Goes on when its listeners leave: the page finds it again after a reload. */
export function startApprovalCheck(source: Source, request: ApprovalCheckRequest, stream: EventStream): void {
  if (defersBehindStopped(source.agency, stream, () => startApprovalCheck(source, request, stream))) return;
  const run = slots.take(source.agency, { listeners: 0 });
  slots.follow(source.agency, stream);
  if (!run) return;
  run.state.ended = checkApproval({ ...source, signal: run.signal, publish: run.publish }, request).then(
    () => {
      const end = run.end();
      if (end === 'own') noteCheckTime(source.agency);
      return end;
    },
  );
}

/** Lives only while somebody listens. */
export function startApprovalFetch(
  source: Source,
  { verdict, range }: { verdict: Verdict; range?: PageRange },
  stream: EventStream,
): void {
  const key = `${source.agency}-${verdict}`;
  if (defersBehindStopped(key, stream, () => startApprovalFetch(source, { verdict, range }, stream))) return;
  const started = slots.take(key, { listeners: 0 });
  const run = slots.current(key);
  if (!run) return;
  run.state.listeners++;
  slots.follow(key, stream);
  stream.onClose(() => {
    if (--run.state.listeners === 0 && slots.current(key) === run) slots.stop(key);
  });
  if (!started) return;
  run.state.ended = fetchApproval(
    { ...source, signal: run.signal, publish: run.publish },
    verdict,
    range,
  ).then(run.end);
}

/** The events of the running full check, or of the last. */
export function followApprovalCheck(agency: TrackedAgency, stream: EventStream): void {
  slots.follow(agency, stream);
}

export function approvalCheckStatus(agency: TrackedAgency): ApprovalCheckStatus {
  const lastFetchTime = Number.parseInt(getSetting(checkTimeKey(agency)) ?? '', 10) || 0;
  return { running: slots.isTaken(agency), lastFetchTime };
}

/** Gives the keys of the runs that were told to stop. The full check reads both lists, so it is always meant. */
export function abortApprovalRuns(agency: TrackedAgency, status?: string): string[] {
  const keys = status
    ? [`${agency}-${status}`, agency]
    : [agency, `${agency}-approved`, `${agency}-rejected`];
  return keys.filter((key) => slots.stop(key));
}

function noteCheckTime(agency: TrackedAgency): void {
  try {
    setSetting(checkTimeKey(agency), String(Date.now()));
  } catch (error) {
    debugError('approval', `Could not store the time of the ${agency} check: ${errorText(error)}`);
  }
}

function checkTimeKey(agency: TrackedAgency): string {
  return `approvalCheckTime_${agency}`;
}
