import type { QuotaFigures } from '../../../common/reports/quota';
import { type ReportMediaType, reportMediaType } from '../../../common/reports/report';

/*
 * Shutterstock caps what is submitted within seven of its own calendar days. This only tells how the count stands:
 * it cannot see what was submitted elsewhere, so no run holds files back by it.
 */

export interface ShutterstockQuotaConfig {
  timeZone: string;
  windowDays: number;
  caps: Record<ReportMediaType, number>;
}

export const DEFAULT_QUOTA_CONFIG: ShutterstockQuotaConfig = {
  timeZone: 'America/New_York',
  windowDays: 7,
  caps: { photo: 500, video: 100 },
};

export interface QuotaRow {
  submittedAt: string;
  filePath: string;
}

export interface ShutterstockQuotaStatus extends QuotaFigures {
  mediaType: ReportMediaType;
  /** When the oldest day with submissions leaves the window, and how many it takes with it. */
  nextCapacity: { at: Date; slots: number } | null;
  /** Oldest first. */
  windowDays: string[];
}

type Instant = Date | number;

const DAY_MS = 86_400_000;

export function quotaStatus(
  rows: readonly QuotaRow[],
  mediaType: ReportMediaType,
  now: Instant,
  config = DEFAULT_QUOTA_CONFIG,
): ShutterstockQuotaStatus {
  const windowDays = windowDayKeys(now, config);
  const buckets = bucketByAgencyDay(rows, config.timeZone);
  const days = windowDays.map((day) => ({ day, count: buckets.get(day)?.[mediaType] ?? 0 }));
  const used = days.reduce((sum, { count }) => sum + count, 0);
  const cap = config.caps[mediaType];
  const oldest = days.find(({ count }) => count > 0);
  const nextCapacity = oldest
    ? { at: agencyMidnightUtc(addDays(oldest.day, config.windowDays), config.timeZone), slots: oldest.count }
    : null;
  return { mediaType, used, cap, remaining: Math.max(0, cap - used), nextCapacity, windowDays };
}

function windowDayKeys(now: Instant, { timeZone, windowDays }: ShutterstockQuotaConfig): string[] {
  const today = agencyDayKey(now, timeZone);
  return Array.from({ length: windowDays }, (_, place) => addDays(today, place + 1 - windowDays));
}

function bucketByAgencyDay(
  rows: readonly QuotaRow[],
  timeZone: string,
): Map<string, Record<ReportMediaType, number>> {
  const buckets = new Map<string, Record<ReportMediaType, number>>();
  // The files of a batch share their time, and asking the calendar is slow.
  const dayOf = new Map<string, string>();
  for (const { submittedAt, filePath } of rows) {
    const day = dayOf.get(submittedAt) ?? agencyDayKey(submittedAt, timeZone);
    dayOf.set(submittedAt, day);
    const bucket = buckets.get(day) ?? { photo: 0, video: 0 };
    bucket[reportMediaType(filePath)] += 1;
    buckets.set(day, bucket);
  }
  return buckets;
}

/** The zone's calendar day, YYYY-MM-DD. Fails for a zone that is not known. */
export function agencyDayKey(instant: Instant | string, timeZone: string): string {
  const time = new Date(typeof instant === 'string' ? isoInstant(instant) : instant).getTime();
  return utcDay(wallTime(time, timeZone));
}

/** When that day begins in the zone. */
export function agencyMidnightUtc(dayKey: string, timeZone: string): Date {
  const wall = Date.parse(dayKey);
  const offsetAt = (time: number) => time - wallTime(time, timeZone);
  // Twice: on a day when the clocks change, only the offset near the instant itself is right.
  const estimate = wall + offsetAt(wall);
  return new Date(wall + offsetAt(estimate));
}

/** The database writes its times in UTC without saying so. */
export function isoInstant(stored: string): string {
  return stored.includes('T') ? stored : `${stored.replace(' ', 'T')}Z`;
}

function addDays(dayKey: string, days: number): string {
  return utcDay(Date.parse(dayKey) + days * DAY_MS);
}

function utcDay(time: number): string {
  return new Date(time).toISOString().slice(0, 10);
}

/** What the zone's clocks show at that time, read as if it were UTC. */
function wallTime(time: number, timeZone: string): number {
  const parts = clockOf(timeZone).formatToParts(time);
  const shown = (type: string) => Number(parts.find((part) => part.type === type)?.value);
  return Date.UTC(
    shown('year'),
    shown('month') - 1,
    shown('day'),
    shown('hour'),
    shown('minute'),
    shown('second'),
  );
}

const clocks = new Map<string, Intl.DateTimeFormat>();

function clockOf(timeZone: string): Intl.DateTimeFormat {
  const clock =
    clocks.get(timeZone) ??
    new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    });
  clocks.set(timeZone, clock);
  return clock;
}
