import { expect, it } from 'vitest';
import {
  formatBitrateBucket,
  formatDuration,
  formatEpochDate,
  formatErrorSummary,
  formatZonedTimestamp,
  htmlErrorToText,
} from './format';

const local = new Date(2026, 2, 1, 9, 5, 2);

it.each([
  [formatBitrateBucket(49_999_999), '<50'],
  [formatBitrateBucket(50_000_000), '50-80'],
  [formatBitrateBucket(110_000_000), '110+'],
  [formatDuration(75.4), '1:15'],
  [formatDuration(59.6), '1:00'],
  [formatDuration(3600), '60:00'],
  [formatZonedTimestamp(local.toISOString()), '2026-03-01 09:05:02'],
  [formatZonedTimestamp('2026-03-01 09:05:02'), '2026-03-01 09:05:02'],
  [formatZonedTimestamp('not a time Z'), 'not a time Z'],
  [formatZonedTimestamp(''), ''],
  [formatEpochDate(local.getTime()), '2026-03-01'],
  [formatEpochDate(undefined), ''],
  [formatEpochDate(Number.NaN), ''],
  [htmlErrorToText('<h1>Error</h1><PRE class="x">a &amp;lt; <b>b</b>\n  c</PRE>'), 'a < b c'],
  [htmlErrorToText('<p>Bad&nbsp;gateway</p>'), 'Bad gateway'],
])('formats as %s', (formatted, expected) => {
  expect(formatted).toBe(expected);
});

it('shows a time with an offset in local time', () => {
  const sameMoment = new Date('2026-03-01T09:00:00Z').toISOString();
  expect(formatZonedTimestamp('2026-03-01T17:00:00+08:00')).toBe(formatZonedTimestamp(sameMoment));
});

it('sums up errors with at most five lines of them', () => {
  const failures = (count: number) =>
    Array.from({ length: count }, (_, at) => ({ file: `${at}.jpg`, error: 'no' }));
  const gone = { file: '/p/a.jpg', error: "ENOENT: no such file or directory, stat '/p/a.jpg'" };
  expect(formatErrorSummary('Failed:', [gone])).toBe('Failed:\na.jpg: ENOENT: no such file or directory');
  expect(formatErrorSummary('Failed:', failures(5)).split('\n')).toHaveLength(6);
  expect(formatErrorSummary('Failed:', failures(7)).split('\n').slice(-2)).toEqual([
    '4.jpg: no',
    '…and 2 more',
  ]);
});
