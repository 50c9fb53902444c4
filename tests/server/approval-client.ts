/* The approval routes as the page uses them, and files that are known to an agency. */
import type { TrackedAgency } from '../../common/agencies/agencies';
import type { ApprovalCheckEvent, FolderApprovalsAnswer } from '../../common/agencies/approvals';
import { buildMicrostockReport } from '../../server/services/reports/daily-report';
import { setFileIds } from '../../server/services/status-controller';
import { batchSetStatus } from '../../server/services/status-controller/statuses/status-store';
import { getDb } from '../../server/services/storage/database';
import { eventsIn } from '../event-frames';
import { at, call, get, JSON_HEADERS, library, post, write } from './running-library';

/** Settles when the stream is open. */
export function begin(agency: TrackedAgency, route: string, body: object = {}, signal?: AbortSignal) {
  const init = { method: 'POST', headers: JSON_HEADERS, body: JSON.stringify(body), signal };
  return call(`/api/microstock/${agency}/${route}`, init);
}

/**
 * Reads the body to its end before parsing, so it settles only once the server has closed the
 * stream. The promise that begin gives can be passed in without awaiting it.
 */
export async function eventsOf(stream: Response | Promise<Response>): Promise<ApprovalCheckEvent[]> {
  const text = await (await stream).text();
  return eventsIn(text);
}

export const check = (agency: TrackedAgency, body?: object) =>
  eventsOf(begin(agency, 'check-approval', body));

export const fetchList = (agency: TrackedAgency, body: object) =>
  eventsOf(begin(agency, 'fetch-approval', body));

/**
 * Drops the status and gives only the body, so a refusal comes back like any other answer.
 */
export async function refresh(agency: TrackedAgency): Promise<unknown> {
  return (await post(`/api/microstock/${agency}/folder-status-refresh`, { folder: library }))[1];
}

/** A file in the library that the agency knows by this id. */
export function submitted(agency: TrackedAgency, name: string, id?: unknown, batchId?: number): void {
  const filePath = write(at(name));
  // Writes the record straight into the store, with no submission run. The batch id is stored as
  // text.
  batchSetStatus(agency, [filePath], 'submitted', { batchId: batchId?.toString(), isConfirmed: true });
  // A falsy id leaves the file submitted but unknown to the agency by number.
  if (id) setFileIds(agency, [{ filePath, fileId: String(id) }]);
}

/** By file name, with the reason of a rejection. */
export async function verdicts(agency: TrackedAgency): Promise<Record<string, string>> {
  const answer = await get(`/api/microstock/${agency}/approval-status`, { folder: library });
  const { approvals } = (await answer.json()) as FolderApprovalsAnswer;
  // A rejection with the reason "Blur" reads "rejected: Blur", and one without a reason just
  // "rejected".
  return Object.fromEntries(
    Object.entries(approvals).map(([name, { status, reason }]) => [
      name,
      reason ? `${status}: ${reason}` : status,
    ]),
  );
}

/**
 * Sums over all days of a report built at this call, so two calls show whether a repeated import
 * was counted twice.
 */
export function reported(): { approved: number; rejected: number } {
  const { daily } = buildMicrostockReport();
  const sum = (verdict: 'approved' | 'rejected') => daily.reduce((total, row) => total + row[verdict], 0);
  return { approved: sum('approved'), rejected: sum('rejected') };
}

/**
 * Tests reuse ids such as 1, so verdicts and submissions of an earlier test would otherwise count
 * in the next.
 */
export function forgetVerdicts(): void {
  // These are table prefixes, not the agency names of the routes: shutter here, shutterstock
  // there.
  for (const key of ['adobe', 'shutter', 'getty']) {
    getDb().exec(`DELETE FROM ${key}_approval; DELETE FROM ${key}_submissions`);
  }
  getDb().exec('DELETE FROM ms_report_daily');
}
