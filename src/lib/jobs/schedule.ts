import type { TrackedAgency } from '../../../common/agencies/agencies';
import type {
  ScheduledSubmission,
  ScheduleKey,
  ScheduleList,
  ScheduleTime,
} from '../../../common/jobs/schedule';
import type { ChosenFiles, FileNumbers } from '../../../common/library/file-numbers';
import { setScheduleZone } from '../agencies/schedule-clock';
import { type CallOptions, callServer, fetchJson, ServerError } from '../client/api';

/* Requests about scheduled submissions. Each rejects when it is refused. */

export interface ScheduleRequest extends ChosenFiles {
  filePaths: string[];
  agency: TrackedAgency;
  scheduledAt: ScheduleTime;
}

type Keys = readonly ScheduleKey[];

async function ask<Body>(method: CallOptions['method'], body?: object): Promise<Body> {
  const answer = await callServer<Body & { success?: boolean }>('/api/schedule', { method, body });
  if (answer.ok && answer.body && answer.body.success !== false) return answer.body;
  throw new ServerError(answer, `${method} /api/schedule failed (${answer.status})`);
}

export async function fetchScheduleRows(): Promise<ScheduledSubmission[]> {
  const { schedules = [], timeZone } = await ask<Partial<ScheduleList>>('GET');
  // Before the rows: whoever gets them compares their times with the present.
  setScheduleZone(timeZone);
  return schedules;
}

/** A file that the agency has already gets no row. */
export async function postSchedule(request: ScheduleRequest): Promise<void> {
  await ask('POST', request);
}

/** Gives how many of the files are still sent, as their run had begun. */
export async function deleteSchedules(keys: Keys, numbers?: FileNumbers): Promise<number> {
  return (await ask<{ stillSent?: number }>('DELETE', { keys, numbers })).stillSent ?? 0;
}

/** Resolves to the keys that the server really wrote. */
async function change(action: string, list: string, keys: Keys, more?: object): Promise<Keys> {
  if (keys.length === 0) return [];
  return (await ask<Record<string, Keys | undefined>>('PATCH', { action, keys, ...more }))[list] ?? keys;
}

export const claimScheduleRows = (keys: Keys) => change('markFiring', 'claimed', keys);
export const markScheduleDone = (keys: Keys) => change('markDone', 'written', keys);
export const snoozeSchedules = (keys: Keys) => change('snooze', 'written', keys);
export const markScheduleError = (keys: Keys, lastError: string) =>
  change('markError', 'written', keys, { lastError });
export const moveSchedules = (keys: Keys, scheduledAt: ScheduleTime) =>
  change('reschedule', 'moved', keys, { scheduledAt });

/** Those of the files that the agency has. None when the server cannot tell. */
export async function checkSubmittedOnServer(agency: TrackedAgency, filePaths: string[]): Promise<string[]> {
  const request = { method: 'POST', body: { agency, filePaths } } as const;
  const answer = await fetchJson<{ submitted?: string[] }>('/api/schedule/check-submitted', request).catch(
    () => null,
  );
  return answer?.submitted ?? [];
}
