import {
  type AgencyKey,
  agencyKey,
  TRACKED_AGENCIES,
  type TrackedAgency,
} from '../../../../common/agencies/agencies';
import type { StatusWriteAnswer } from '../../../../common/agencies/statuses';
import { fetchJson } from '../../client/api';
import type { FilesToMark } from '../deliveries/upload-marks';

/* Saying by hand that a tracked agency has files, or has not. The agency is not asked. A refusal throws. */

export interface StatusMarkRequest {
  agency: TrackedAgency;
  status: 'submitted' | 'clear';
}

/** The id under which the file menus know a request. */
export type StatusMarkActionId = `ms-${AgencyKey}-${StatusMarkRequest['status']}`;

export function statusMarkActionId({ agency, status }: StatusMarkRequest): StatusMarkActionId {
  return `ms-${agencyKey(agency)}-${status}`;
}

const REQUESTS = TRACKED_AGENCIES.flatMap((agency): StatusMarkRequest[] => [
  { agency, status: 'submitted' },
  { agency, status: 'clear' },
]);

export function parseStatusMarkActionId(text: string): StatusMarkRequest | undefined {
  return REQUESTS.find((request) => statusMarkActionId(request) === text);
}

export function setMsStatus(scope: FilesToMark, agency: TrackedAgency, status: StatusMarkRequest['status']) {
  return write(agency, 'set-status', { ...scope, status });
}

/** For all files in the folder and below it. */
export function batchMarkSubmitted(folder: string, agency: TrackedAgency) {
  return write(agency, 'batch-set-submitted', { folder });
}

export function batchClearStatus(folder: string, agency: TrackedAgency) {
  return write(agency, 'batch-clear', { folder });
}

function write(agency: TrackedAgency, route: string, body: object): Promise<StatusWriteAnswer> {
  return fetchJson(`/api/microstock/${agency}/${route}`, { method: 'POST', body });
}
