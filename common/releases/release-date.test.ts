import { expect, it } from 'vitest';
import { isBirthDate, isReleaseDate, parseReleaseDate } from './release-date';

it('takes real calendar days and nothing else', () => {
  const real = ['2024-02-29', ' 2026-03-14T09:30'];
  const refused = ['', '2026-02-29', '2026-13-01', '2026-04-31', '2026-4-1', '0099-01-01', '14.03.2026'];
  expect([...real, ...refused].filter(isReleaseDate)).toEqual(real);
  expect(parseReleaseDate('2026-03-14')).toEqual({ year: 2026, month: 3, day: 14 });
});

it('knows when somebody can have been born', () => {
  const now = new Date(2026, 2, 14, 12);
  const dates = ['1990-02-28', '2026-03-14', '2026-03-15', '1990-02-28 or so', 'hello', ''];
  expect(dates.filter((text) => isBirthDate(text, now))).toEqual(['1990-02-28', '2026-03-14']);
});
