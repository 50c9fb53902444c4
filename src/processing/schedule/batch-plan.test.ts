import { expect, it } from 'vitest';
import { type PlanInput, planScheduleBatches } from './batch-plan';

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
