import { expect, it } from 'vitest';
import { firstPlanDate, type PlanInput, planScheduleBatches } from './batch-plan';

const MONDAY = '2037-03-02';
const only = (day: number) => Array.from({ length: 7 }, (_, at) => at === day);

it.each<[Partial<PlanInput>, string]>([
  [{ value: '4' }, '02:3 03:3 04:3 05:1'],
  [{ value: '6' }, '02:2 03:2 04:2 05:2 06:2'],
  [{ value: '2.9', occupiedDates: new Set(['2037-03-03']) }, '02:5 04:5'],
  [{ value: '3', allowedWeekdays: only(6) }, '07:4 14:4 21:2'],
  [{ editedField: 'finishBy', value: '2037-03-07' }, '02:2 03:2 04:2 05:2 06:2'],
  [{ editedField: 'finishBy', value: '2037-03-01' }, 'noAllowedDays'],
  [{ editedField: 'finishBy', value: '2037-03-07', startDate: '' }, 'noAllowedDays'],
  [{ editedField: 'perBatch', value: '1', total: 120 }, 'batchesExceedCap'],
  [{ value: 'abc' }, 'perBatchTooSmall'],
  [{ value: '11' }, 'batchesExceedTotal'],
  [{ allowedWeekdays: only(-1) }, 'emptyMask'],
])('plans ten files with %o', (given, expected) => {
  const allowedWeekdays = Array(7).fill(true);
  const plan = planScheduleBatches({
    total: 10,
    editedField: 'batches',
    value: '1',
    startDate: MONDAY,
    allowedWeekdays,
    ...given,
  });
  expect(plan.invalid ?? plan.entries.map(({ date, count }) => `${date.slice(8)}:${count}`).join(' ')).toBe(
    expected,
  );
});

it.each([
  ['2037-03-02 08:20', '09', [], '2037-03-02'],
  ['2036-12-31 23:20', '00', [], '2037-01-01'],
  ['2037-03-02 14:00', '09', ['2037-03-02 13:00'], '2037-03-03'],
  ['2037-02-27 14:00', '15', ['2037-02-28 09:00', '2037-02-27 15:00'], '2037-03-01'],
])('at %s a plan for %s:00 with %j before it begins on %s', (now, hour, scheduled, date) => {
  expect(firstPlanDate(scheduled, now, { hour, minute: '00' })).toBe(date);
});
