import { expect, it } from 'vitest';
import type { TaskView } from '../../../processing/tasks/task-views';
import { taskStatusOf } from './action-status';
import { snapWheelIndex, wheelOffset, wheelScrollStep } from './wheel-motion';
import { buildAgencyWheelSlots, initialWheelIndex, type SlotInput } from './wheel-slots';

const slot = (more: Partial<SlotInput>): SlotInput => ({
  key: 'adobe',
  actionLabel: 'Submit',
  target: 3,
  selectedCount: 0,
  busy: false,
  status: 'idle',
  ...more,
});

it.each([
  [1, -35, 1],
  [1, -36, 2],
  [0, -100, 1],
  [0, -110, 2],
  [2, 36, 1],
  [0, 200, 0],
  [4, -900, 5],
])('from slot %i a drag of %i px lands on %i', (index, dy, landed) => {
  expect(snapWheelIndex(index, dy, 6)).toBe(landed);
});

it('resists past both ends', () => {
  expect([wheelOffset(0, 100, 6), wheelOffset(1, 20, 6), wheelOffset(5, -100, 6)]).toEqual([-35, 50, 385]);
});

it('moves one slot for each burst of scrolling', () => {
  let lockedUntil = 0;
  const steps = [
    [3, 0],
    [40, 10],
    [40, 150],
    [40, 300],
    [-40, 460],
  ].map(([delta = 0, now = 0]) => {
    const result = wheelScrollStep(delta, now, lockedUntil);
    lockedUntil = result.lockedUntil;
    return result.step;
  });
  expect(steps).toEqual([0, 1, 0, 0, -1]);
});

it.each<[Partial<SlotInput>, object]>([
  [{ selectedCount: 4 }, { figure: '3/4', accessibleName: 'Submit (3/4)', available: true, rail: 'ready' }],
  [
    { target: 0, selectedCount: 4 },
    { figure: '0', reason: 'nothing', available: false },
  ],
  [
    { off: true, aiFolder: true, status: 'error' },
    { figure: '—', reason: 'off', rail: 'idle' },
  ],
  [
    { busy: true, status: 'running' },
    { reason: 'busy', available: false, rail: 'running' },
  ],
])('a slot with %o shows %o', (input, shown) => {
  expect(buildAgencyWheelSlots([slot(input)])[0]).toMatchObject(shown);
});

it('opens on the stored agency, unless that is switched off or unknown', () => {
  const slots = [slot({ off: true }), slot({ key: 'getty' }), slot({ key: 'pond5' })];
  expect(['pond5', 'adobe', 'other'].map((key) => initialWheelIndex(slots, key))).toEqual([2, 1, 1]);
});

it.each([
  ['done', 0, 2, 'error'],
  ['done', 1, 1, 'done'],
  ['stopped', 1, 1, 'idle'],
] as const)(
  'marks a run that is %s, of which %i files arrived and %i failed, as "%s"',
  (status, succeeded, failed, mark) => {
    const runCounts = { attempted: 2, succeeded, failed, deferred: 0 };
    const view = { type: 'getty', status, runCounts } as TaskView;
    expect(taskStatusOf([view], 'getty')).toBe(mark);
  },
);
