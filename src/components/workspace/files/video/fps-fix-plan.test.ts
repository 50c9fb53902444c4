import { expect, test } from 'vitest';
import type { FpsFixPreviewRow } from '../../../../../common/library/operation-results';
import {
  formatFpsDuration,
  formatPlaySpeed,
  fpsFixItems,
  planFpsFix,
  projectedSeconds,
} from './fps-fix-plan';

function row(path: string, currentFps: number, decision: Partial<FpsFixPreviewRow>): FpsFixPreviewRow {
  return { path, fileName: path, currentFps, durationSecs: 10, action: 'fix', ...decision };
}

const PHONE = row('phone', 29.92, { target: 30 });
const OTHER_PHONE = row('other', 29.92, { target: 30 });
const FINE = row('fine', 25, { action: 'skip' });
const FAST = row('fast', 47.9, { target: 50 });
const BUSY = row('busy', 29.92, { action: 'excluded', reason: 'locked' });

test.each<[string, FpsFixPreviewRow[], number | 'own', [string, number][]]>([
  ['one video, at the rate that is proposed', [PHONE], 30, [['phone', 30]]],
  ['one whose rate is fine: the user may still want another', [FINE], 25, [['fine', 25]]],
  ['one that is busy', [BUSY], 'own', []],
  [
    'several with the same rate, together',
    [PHONE, BUSY, OTHER_PHONE],
    30,
    [
      ['phone', 30],
      ['other', 30],
    ],
  ],
  [
    'a mixture, each on its own and only where needed',
    [PHONE, FINE, FAST],
    'own',
    [
      ['phone', 30],
      ['fast', 50],
    ],
  ],
  ['nothing while the rows are on their way', [], 'own', []],
])('retimes %s', (_case, rows, target, items) => {
  const plan = planFpsFix(rows, rows.length === 1);
  expect(plan.canChoose ? plan.defaultTarget : 'own').toBe(target);
  expect(fpsFixItems(rows, plan, plan.defaultTarget).map(({ path, target }) => [path, target])).toEqual(
    items,
  );
});

test('says what a rate does to length and speed', () => {
  expect(formatFpsDuration(projectedSeconds(PHONE, 25)!, true)).toBe('~12.0s');
  expect(formatPlaySpeed(25 / 29.92)).toBe('×0.84');
  expect(formatPlaySpeed(1)).toBe('×1');
  expect([59.96, 119.6].map((seconds) => formatFpsDuration(seconds, false))).toEqual(['60.0s', '2:00']);
});
