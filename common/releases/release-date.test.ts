import { expect, it } from 'vitest';
import { isReleaseDate, parseReleaseDate } from './release-date';

it('takes real calendar days and nothing else', () => {
  const real = ['2024-02-29', ' 2026-03-14T09:30'];
  const refused = ['', '2026-02-29', '2026-13-01', '2026-04-31', '2026-4-1', '0099-01-01', '14.03.2026'];
  expect([...real, ...refused].filter(isReleaseDate)).toEqual(real);
  expect(parseReleaseDate('2026-03-14')).toEqual({ year: 2026, month: 3, day: 14 });
});
