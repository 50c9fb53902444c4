import type { TrackedAgency, UntrackedAgency } from '../../../common/agencies/agencies';
import { UNTRACKED_AGENCIES } from '../../../common/agencies/agencies';

export interface SubmitTime {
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
  for (const [agency, submission] of Object.entries({ adobe, shutterstock, getty })) {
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
  const isoText = `${value.replace(' ', 'T')}.000Z`;
  const time = Date.parse(isoText);
  // A day that the month does not have is taken for one of the next month.
  return !Number.isNaN(time) && new Date(time).toISOString() === isoText ? time : undefined;
}
