import type { TrackedAgency } from '../../../common/agencies/agencies';
import { isSubmittedTo } from '../../../common/agencies/statuses';
import { groupBy } from '../../../common/group-by';
import type {
  ScheduledSubmission,
  ScheduleKey,
  ScheduleStatus,
  ScheduleTime,
} from '../../../common/jobs/schedule';
import type { EnrichedFile } from '../../../common/library/records';
import { twoDigits } from '../../../common/local-time';
import { scheduleTimeOf } from './schedule-clock';

/** What these rules read of a scheduled submission. */
export type ScheduleRow = Omit<ScheduledSubmission, 'job_id' | 'defer_count'>;

// Times

export const scheduleDatePart = (time: ScheduleTime): string => time.slice(0, 10);
export const scheduleTimePart = (time: ScheduleTime): string => time.slice(11, 16);

/** The time that the schedule dialog offers first. */
export function nextWholeHour(from = new Date()): { date: string; hour: string; minute: string } {
  const now = scheduleTimeOf(from);
  // When summer time ends, an hour comes twice.
  const hours = [1, 2].map(
    (later) => `${scheduleTimeOf(new Date(from.getTime() + later * 3_600_000)).slice(0, 13)}:00`,
  );
  const time = hours.find((hour) => hour > now) ?? now;
  return { date: scheduleDatePart(time), hour: time.slice(11, 13), minute: '00' };
}

export function isValidMinute(text: string): boolean {
  return /^[0-5]?\d$/.test(text.trim());
}

/** Undefined when the dialog's fields make no time. */
export function composeScheduleTime(date: string, hour: string, minute: string): ScheduleTime | undefined {
  const [year, month, day] = date.split('-').map((part) => Number.parseInt(part, 10));
  if (!year || !month || !day || !isValidMinute(minute)) return undefined;
  const clock = [hour, minute].map((part) => twoDigits(Number.parseInt(part, 10))).join(':');
  return `${String(year).padStart(4, '0')}-${twoDigits(month)}-${twoDigits(day)} ${clock}`;
}

// Files

type StatusField = `${TrackedAgency}Status` | `${TrackedAgency}Approval`;

/** What these rules read of a file of the grid. */
export type SchedulableFile = Partial<
  Pick<EnrichedFile, StatusField | 'aiGenerated' | 'mediaType' | 'scheduled'>
>;

const ACTIVE_STATUSES: readonly unknown[] = ['pending', 'firing', 'snoozed'] satisfies ScheduleStatus[];

export function hasActiveSchedule(file: SchedulableFile, agency: TrackedAgency): boolean {
  return ACTIVE_STATUSES.includes(file.scheduled?.[agency]?.status);
}

/** The agency has the file or has judged it: nothing is left to schedule. */
export function isFinalForAgency(file: SchedulableFile, agency: TrackedAgency): boolean {
  return isSubmittedOrApproved(file, agency) || file[`${agency}Approval`] === 'rejected';
}

export function isSubmittedOrApproved(file: SchedulableFile, agency: TrackedAgency): boolean {
  return isSubmittedTo(file, agency) || file[`${agency}Approval`] === 'approved';
}

export function isUnscheduledFor(file: SchedulableFile, agency: TrackedAgency): boolean {
  return !hasActiveSchedule(file, agency) && !isFinalForAgency(file, agency);
}

/** Nothing has been done or planned with the file at the agency. */
export function isNotSubmittedNorScheduled(file: SchedulableFile, agency: TrackedAgency): boolean {
  return !file[`${agency}Status`] && !hasActiveSchedule(file, agency);
}

/** No agency takes raw files; they lie beside the pictures that were made from them. */
export function isForAgencies({ mediaType }: SchedulableFile): boolean {
  return mediaType !== 'raw';
}

/** Only Adobe Stock takes AI-generated work. */
export function refusesAiWork(agency: TrackedAgency): boolean {
  return agency !== 'adobe';
}

export function isAiBlockedFor(file: SchedulableFile, agency: TrackedAgency): boolean {
  return Boolean(file.aiGenerated) && refusesAiWork(agency);
}

export function allAiBlocked(files: readonly SchedulableFile[], agency: TrackedAgency): boolean {
  return files.length > 0 && files.every((file) => isAiBlockedFor(file, agency));
}

export function schedulableFiles<File extends SchedulableFile>(
  files: readonly File[],
  agency: TrackedAgency,
): File[] {
  return files.filter(
    (file) => isForAgencies(file) && !isFinalForAgency(file, agency) && !isAiBlockedFor(file, agency),
  );
}

// Paths, as the rows store them

export function splitFolderAndName(path: string): { folder: string; filename: string } {
  const cut = path.lastIndexOf(path.includes('/') ? '/' : '\\');
  return { folder: path.slice(0, Math.max(cut, 0)), filename: path.slice(cut + 1) };
}

function folderOfPath(path: string): string {
  return splitFolderAndName(path.replaceAll('\\', '/')).folder;
}

// Rows

export function scheduleKeysFor(
  rows: readonly ScheduleRow[],
  filePaths: Iterable<string>,
  agencies: readonly TrackedAgency[],
): ScheduleKey[] {
  const paths = new Set(filePaths);
  return rows
    .filter((row) => row.status !== 'cancelled' && agencies.includes(row.agency) && paths.has(row.file_path))
    .map(keyOf);
}

export function pendingScheduledPaths(
  rows: readonly ScheduleRow[],
  filePaths: Iterable<string>,
  agency: TrackedAgency,
): string[] {
  const paths = new Set(filePaths);
  return rows
    .filter(({ status }) => status === 'pending' || status === 'snoozed')
    .filter((row) => row.agency === agency && paths.has(row.file_path))
    .map((row) => row.file_path);
}

export function dueScheduleRows(rows: readonly ScheduleRow[], now: ScheduleTime): ScheduleRow[] {
  return rows.filter((row) => row.status === 'pending' && row.scheduled_at <= now);
}

/** A file that has never been read waits for the AI if that is to run, and is tried as it is otherwise. */
export function isScheduleRowReady({ metadata_complete }: ScheduleRow, autoRunAi: boolean): boolean {
  return metadata_complete ?? !autoRunAi;
}

/** Files of one agency and time fire together; its later times wait for the next pass. */
export function earliestPerAgency(rows: readonly ScheduleRow[]): ScheduleRow[] {
  const earliest = new Map<string, ScheduleTime>();
  for (const { agency, scheduled_at } of rows) {
    const known = earliest.get(agency);
    if (known === undefined || scheduled_at < known) earliest.set(agency, scheduled_at);
  }
  return rows.filter((row) => row.scheduled_at === earliest.get(row.agency));
}

export type ScheduleBucket = 'overdue' | 'today' | 'upcoming' | 'error';

export function bucketScheduleRows(
  rows: readonly ScheduleRow[],
  now: ScheduleTime,
): Record<ScheduleBucket, ScheduleRow[]> {
  const today = scheduleDatePart(now);
  const buckets: Record<ScheduleBucket, ScheduleRow[]> = { overdue: [], today: [], upcoming: [], error: [] };
  for (const row of rows) {
    if (row.status === 'cancelled') continue;
    if (row.status === 'error') buckets.error.push(row);
    else if (scheduleDatePart(row.scheduled_at) === today) buckets.today.push(row);
    else buckets[row.scheduled_at <= now ? 'overdue' : 'upcoming'].push(row);
  }
  return buckets;
}

export interface AgencyGroup {
  agency: TrackedAgency;
  /** The folder of the first row. */
  folder: string;
  keys: ScheduleKey[];
  filePaths: string[];
}

export function groupScheduleRowsByAgency(rows: readonly ScheduleRow[]): AgencyGroup[] {
  return groupRows(rows, (row) => row.agency).map((group) => ({
    agency: group[0].agency,
    folder: folderOfPath(group[0].file_path),
    keys: group.map(keyOf),
    filePaths: group.map((row) => row.file_path),
  }));
}

export interface AgencyDayGroup {
  agency: TrackedAgency;
  date: string;
  rows: ScheduleRow[];
  keys: ScheduleKey[];
}

export function groupScheduleRowsByAgencyDay(rows: readonly ScheduleRow[]): AgencyDayGroup[] {
  const agencyAndDay = (row: ScheduleRow) => `${row.agency}::${scheduleDatePart(row.scheduled_at)}`;
  return groupRows(rows, agencyAndDay).map((group) => ({
    agency: group[0].agency,
    date: scheduleDatePart(group[0].scheduled_at),
    rows: group,
    keys: group.map(keyOf),
  }));
}

type Group = [ScheduleRow, ...ScheduleRow[]];

/** In the order in which each group first appears. */
export function groupRows(rows: readonly ScheduleRow[], nameOf: (row: ScheduleRow) => string): Group[] {
  return groupBy(rows, nameOf).map(([, group]) => group as Group);
}

export function keyOf(row: ScheduleRow): ScheduleKey {
  return { filePath: row.file_path, agency: row.agency };
}
