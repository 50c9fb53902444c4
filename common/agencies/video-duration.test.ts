import { expect, it } from 'vitest';
import { isDurationOutOfRange, resolveVideoDurationLimits } from './video-duration';

it.each<[string | null | undefined, string | null | undefined, number, number]>([
  [undefined, null, 5, 60],
  ['10', '120', 10, 120],
  [' 10 ', '60', 10, 60],
  ['0.5', '60', 0.5, 60],
  ['abc', '30', 5, 30],
  ['40', 'abc', 40, 60],
  ['60', 'abc', 5, 60],
  ['70', '60', 5, 60],
  ['60', '60', 5, 60],
  ...['0', '-5', '1e3', '0x10', 'Infinity', '5.', '.5', '9'.repeat(400)].map(
    (broken): [string, string, number, number] => [broken, broken, 5, 60],
  ),
])('the settings %j and %j give %d to %d seconds', (minRaw, maxRaw, minSec, maxSec) => {
  const window = { minSec, maxSec };
  expect(resolveVideoDurationLimits(minRaw, maxRaw)).toEqual({
    adobe: window,
    shutterstock: window,
    getty: window,
  });
});

it('takes both ends as in range and an unknown length as out of it', () => {
  const outside = [4.99, 5, 60, 60.01, undefined, Number.NaN].map((length) =>
    isDurationOutOfRange(length, 5, 60),
  );
  expect(outside).toEqual([true, false, false, true, true, true]);
});
