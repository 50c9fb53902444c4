import type { ScheduleTime } from '../../../common/jobs/schedule';
import { localDay } from '../../../common/local-time';
import { composeScheduleTime, scheduleDatePart } from '../../lib/agencies/schedule-rules';

/* Spreads files over release days, one batch a day. Dates are local, "YYYY-MM-DD". */

const MAX_PLAN_BATCHES = 100;
const MAX_PLAN_DAYS = 1000;

export type PlanField = 'batches' | 'perBatch' | 'finishBy';

export interface PlanInput {
  total: number;
  /** The figure that the user gave; the other two follow from it. */
  editedField: PlanField;
  value: string;
  startDate: string;
  /** From Sunday to Saturday. */
  allowedWeekdays: readonly boolean[];
  occupiedDates?: ReadonlySet<string>;
}

export type PlanProblem =
  | 'emptyTotal'
  | 'emptyMask'
  | 'perBatchTooSmall'
  | 'batchesExceedTotal'
  | 'batchesExceedCap'
  | 'noAllowedDays';

export interface BatchPlan {
  entries: { date: string; count: number }[];
  batches: number;
  perBatch: number;
  finishBy: string | null;
  invalid: PlanProblem | null;
}

/** At noon, so that a change of daylight saving time moves no day. */
export function noonOf(date: string, daysLater = 0): Date {
  const [year = Number.NaN, month = Number.NaN, day = Number.NaN] = date.split('-').map(Number);
  return new Date(year, month - 1, day + daysLater, 12);
}

/**
 * A new plan goes on where the last one ends. Without one it begins today, but never at an hour that has passed:
 * late in the evening the next whole hour is already tomorrow's.
 */
export function firstPlanDate(
  scheduled: readonly ScheduleTime[],
  now: ScheduleTime,
  { hour, minute }: { hour: string; minute: string },
): string {
  const latest = [now, ...scheduled].sort().at(-1) ?? now;
  const today = scheduleDatePart(now);
  const fitsToday = latest === now && (composeScheduleTime(today, hour, minute) ?? now) > now;
  return fitsToday ? today : localDay(noonOf(scheduleDatePart(latest), 1));
}

export function planScheduleBatches(input: PlanInput): BatchPlan {
  const { total } = input;
  const perBatch = batchSize(input);
  if (typeof perBatch === 'string') return invalidPlan(perBatch);
  const batches = Math.ceil(total / perBatch);
  if (batches > MAX_PLAN_BATCHES) return invalidPlan('batchesExceedCap');
  const dates = releaseDays(input, batches, (_, offset) => offset < MAX_PLAN_DAYS);
  if (dates.length < batches) return invalidPlan('noAllowedDays');
  const entries = dates.map((date, at) => ({ date, count: Math.min(perBatch, total - at * perBatch) }));
  return { entries, batches, perBatch, finishBy: dates.at(-1) ?? null, invalid: null };
}

function invalidPlan(invalid: PlanProblem): BatchPlan {
  return { entries: [], batches: 0, perBatch: 0, finishBy: null, invalid };
}

function batchSize(input: PlanInput): number | PlanProblem {
  const { total, editedField, value, allowedWeekdays } = input;
  if (total <= 0) return 'emptyTotal';
  if (!allowedWeekdays.includes(true)) return 'emptyMask';
  if (editedField === 'finishBy') {
    const days = releaseDays(input, Math.min(total, MAX_PLAN_DAYS + 1), (date) => date <= value).length;
    return days === 0 ? 'noAllowedDays' : Math.ceil(total / days);
  }
  const number = Math.trunc(Number(value));
  if (!Number.isFinite(number) || number < 1) return 'perBatchTooSmall';
  if (editedField === 'perBatch') return number;
  if (number > total) return 'batchesExceedTotal';
  return number > MAX_PLAN_BATCHES ? 'batchesExceedCap' : Math.ceil(total / number);
}

function releaseDays(
  { startDate, allowedWeekdays, occupiedDates }: PlanInput,
  most: number,
  isInRange: (date: string, offset: number) => boolean,
): string[] {
  const days: string[] = [];
  for (let offset = 0; days.length < most; offset++) {
    const noon = noonOf(startDate, offset);
    if (Number.isNaN(noon.getTime())) break;
    const date = localDay(noon);
    if (!isInRange(date, offset)) break;
    if (allowedWeekdays[noon.getDay()] && !occupiedDates?.has(date)) days.push(date);
  }
  return days;
}

export function shuffled<Item>(items: readonly Item[]): Item[] {
  const result = [...items];
  for (let at = result.length - 1; at > 0; at--) {
    const other = Math.floor(Math.random() * (at + 1));
    [result[at], result[other]] = [result[other]!, result[at]!];
  }
  return result;
}
