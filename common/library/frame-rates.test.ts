import { expect, test } from 'vitest';
import { isAcceptedFrameRate, nearestTargetFrameRate } from './frame-rates';

test.each([
  [23.975, true],
  [29.965, true],
  [29.964, false],
  [29.92, false],
  [60.005, true],
])('%s frames a second: accepted is %s', (fps, accepted) => {
  expect(isAcceptedFrameRate(fps)).toBe(accepted);
});

test.each([
  [29.92, 30],
  [27.5, 30],
  [40, 50],
  [55, 60],
  [12, 24],
  [240, 60],
])('%s frames a second move to %s', (fps, target) => {
  expect(nearestTargetFrameRate(fps)).toBe(target);
});
