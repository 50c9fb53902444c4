import type { TrackedAgency } from '../agencies/agencies';

/** "YYYY-MM-DD HH:mm" by the clock of the computer that runs Corvalo. As text it sorts by time. */
export type ScheduleTime = string;

/** The answer of GET /api/schedule. */
export interface ScheduleList {
  schedules: ScheduledSubmission[];
  /** Of that computer, by name: today's offset would be wrong after the next change to or from summer time. */
  timeZone: string;
}

/** `cancelled` stands only in rows of earlier versions. */
export const SCHEDULE_STATUSES = ['pending', 'firing', 'snoozed', 'done', 'cancelled', 'error'] as const;
export type ScheduleStatus = (typeof SCHEDULE_STATUSES)[number];

/** What identifies a row. The path matches without regard to the case of A to Z, but separators count. */
export interface ScheduleKey {
  filePath: string;
  agency: string;
}

/** A row as GET /api/schedule lists it. */
export interface ScheduledSubmission {
  file_path: string;
  agency: TrackedAgency;
  scheduled_at: ScheduleTime;
  status: ScheduleStatus;
  /** An English sentence, or a code that the page translates. */
  last_error: string | null;
  created_at: string;
  updated_at: string;
  /** The job that carries the file. It means something only while the row is `firing`. */
  job_id: string | null;
  /** No longer used. */
  defer_count: number;
  /** Only on rows that may still fire; null when the file has no metadata at all. */
  metadata_complete?: boolean | null;
}
