import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type {
  ApprovalCheckEvent,
  ApprovalCheckStatus,
  ApprovalCounts,
  ApprovalListAnswer,
  GettyBatchPageCount,
  Verdict,
} from '../../../../common/agencies/approvals';
import type {
  StatusRefreshCount,
  StatusRefreshResult,
  StatusRefreshTarget,
} from '../../../../common/agencies/status-refresh';
import { callServer, fetchJson, ServerError, sendRequest } from '../../client/api';
import { readEventStream } from '../../client/event-stream';

/* Requests about what the agencies decided. */

const routeOf = (agency: TrackedAgency, name: string) => `/api/microstock/${agency}/${name}`;

export const fetchApprovalCounts = (agency: TrackedAgency) =>
  fetchJson<ApprovalCounts>(routeOf(agency, 'approval-count'));

export const fetchApprovalList = (agency: TrackedAgency, status: Verdict, limit: number, offset: number) =>
  fetchJson<ApprovalListAnswer>(
    routeOf(agency, `approval-list?status=${status}&limit=${limit}&offset=${offset}`),
  );

export const fetchBatchPageCount = () => fetchJson<GettyBatchPageCount>(routeOf('getty', 'batch-page-count'));

export const fetchCheckStatus = (agency: TrackedAgency) =>
  fetchJson<ApprovalCheckStatus>(routeOf(agency, 'check-approval/status'));

export const stopCheck = (agency: TrackedAgency) =>
  callServer(routeOf(agency, 'check-approval/stop'), { method: 'POST' });

export interface CheckStream {
  route: 'check-approval' | 'fetch-approval' | 'check-approval/events';
  /** With one, the request starts the run. */
  body?: object;
}

/** Resolves when the stream ends; rejects when it is refused, breaks or is aborted. */
export async function readCheckStream(
  agency: TrackedAgency,
  { route, body }: CheckStream,
  signal: AbortSignal,
  onEvent: (event: ApprovalCheckEvent) => void,
): Promise<void> {
  const response = await sendRequest(routeOf(agency, route), {
    ...(body && { method: 'POST', body }),
    signal,
  });
  const { ok, status, statusText } = response;
  if (!ok || !response.body) {
    throw new ServerError(
      { ok, status, body: await response.json().catch(() => null) },
      statusText || `HTTP ${status}`,
    );
  }
  await readEventStream(response.body.getReader(), signal, onEvent);
}

/** How many of the files have an id at the agency and no verdict. */
export async function fetchStatusRefreshCount(
  agency: TrackedAgency,
  target: StatusRefreshTarget,
): Promise<number> {
  const route = routeOf(agency, 'folder-status-refresh/count');
  const answer = await ('folder' in target
    ? fetchJson<StatusRefreshCount>(`${route}?folder=${encodeURIComponent(target.folder)}`)
    : fetchJson<StatusRefreshCount>(route, { method: 'POST', body: target }));
  return answer.count;
}

/** May take hours. */
export const requestFolderStatusRefresh = (agency: TrackedAgency, target: StatusRefreshTarget) =>
  fetchJson<StatusRefreshResult>(routeOf(agency, 'folder-status-refresh'), { method: 'POST', body: target });
