import type { TrackedAgency, UntrackedAgency } from '../../../common/agencies/agencies';
import { TRACKED_AGENCIES, UNTRACKED_AGENCIES } from '../../../common/agencies/agencies';

interface SubmitTime {
  file_id: string | null;
  submitted_at: string | null;
}

/** When each agency received the file, in epoch milliseconds; nothing when none is known to have it. */
export function agencyDatesOf(
  submissions: Partial<Record<TrackedAgency, SubmitTime>>,
  uploadedAt?: Partial<Record<UntrackedAgency, number>>,
): Record<string, number> | undefined {
  // Long listings are mostly of files that no agency has.
  const { adobe, shutterstock, getty } = submissions;
  if (!adobe?.file_id && !shutterstock?.file_id && !getty?.file_id && !uploadedAt) return undefined;

  const dates: Record<string, number> = {};
  for (const agency of TRACKED_AGENCIES) {
    const submission = submissions[agency];
    // Without the agency's id the time only tells when the user marked the file by hand.
    const time = submission?.file_id ? sqliteUtcToEpochMs(submission.submitted_at) : undefined;
    if (time !== undefined) dates[agency] = time;
  }
  for (const agency of UNTRACKED_AGENCIES) {
    const time = uploadedAt?.[agency];
    if (time !== undefined) dates[agency] = time;
  }
  return Object.keys(dates).length > 0 ? dates : undefined;
}

/** Reads "YYYY-MM-DD HH:MM:SS" as UTC. Nothing for other texts, and for times that no calendar has. */
export function sqliteUtcToEpochMs(value: string | null): number | undefined {
  if (value === null || !/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(value)) return undefined;
  const digits = (at: number, length = 2) => Number(value.slice(at, at + length));
  const [month, day, hour, minute, second] = [digits(5), digits(8), digits(11), digits(14), digits(17)];
  if (month < 1 || month > 12 || hour > 23 || minute > 59 || second > 59) return undefined;
  const time = Date.UTC(digits(0, 4), month - 1, day, hour, minute, second);
  // A day that the month does not have is taken for one of the next month.
  return new Date(time).getUTCDate() === day ? time : undefined;
}
