import { expect, it, vi } from 'vitest';
import {
  coerceCandidate,
  folderShootDateOverride,
  formatShootDateKey,
  isPlausibleShootDate,
  parseAutoShootDate,
  parseUserShootDate,
  resolveShootDate,
  shootDateToRaw,
} from './shoot-date';

// West of Greenwich, a midnight taken for UTC shows as the day before.
vi.hoisted(() => {
  process.env.TZ = 'America/New_York';
});

const now = new Date(2026, 5, 15, 12);

it('runs in a time zone of its own', () => {
  expect(new Date(2024, 0, 1).getTimezoneOffset()).toBe(300);
});

it.each([
  ['2024:04:22 05:00:00', '2024-04-22T09:00:00Z'],
  [' 2024:04:22 05:00:00.25 ', '2024-04-22T09:00:00.25Z'],
  ['2024:04:22 05:00:00+08:00', '2024-04-21T21:00:00Z'],
  ['2024:04:22', '2024-04-22T00:00:00Z'],
  ['2024-04-22T05:00:00', '2024-04-22T09:00:00Z'],
  ['2024-04-22', '2024-04-22T00:00:00Z'],
  ['Mon Apr 22 2024 05:00:00 GMT+0800 (China Standard Time)', '2024-04-21T21:00:00Z'],
  [new Date(0), '1970-01-01T00:00:00Z'],
])('reads %j', (raw, instant) => {
  expect(coerceCandidate(raw)).toEqual(new Date(instant));
});

it.each([
  undefined,
  null,
  '',
  '  ',
  ' 0000:00:00 00:00:00',
  'IMG 5',
  '2024',
  '2024:13:45 00:00:00',
  new Date(NaN),
])('finds no date in %j', (raw) => {
  expect(coerceCandidate(raw)).toBeNull();
});

it.each([
  ['the last minute before 2000', new Date(1999, 11, 31, 23, 59), false],
  ['the first of 2000', new Date(2000, 0, 1), true],
  ['the zero of QuickTime', new Date(1904, 0, 1, 15), false],
  ['now', now, true],
  ['a moment after now', new Date(now.getTime() + 1), false],
])('plausible: %s', (_case, date, expected) => {
  expect(isPlausibleShootDate(date, now)).toBe(expected);
  expect(parseAutoShootDate(date, now)).toEqual(expected ? date : null);
});

it.each([
  ['2026:06:16 14:00:00', true],
  ['2026:06:16 14:00:01', false],
  ['2026-06-15T12:00:01-04:00', false],
  ['2026-06-15T16:00:01Z', false],
  ['Mon Jun 15 2026 12:00:01 GMT-0400 (Eastern Daylight Time)', false],
])('where a camera is, it may be tomorrow already: %j', (raw, expected) => {
  expect(parseAutoShootDate(raw, now) !== null).toBe(expected);
});

it.each([
  ['2018-09-07', true],
  [' 2018-09-07 ', true],
  ['1999-05-01', true],
  ['1826-01-01', true],
  ['1825-12-31', false],
  ['2026-06-15', true],
  ['2026-06-16', false],
  ['2018-9-7', false],
  ['2018/09/07', false],
  ['2018-02-30', false],
  ['0018-09-07', false],
  ['', false],
])('a user may type %j: %s', (text, expected) => {
  const date = parseUserShootDate(text, now);
  expect(date && formatShootDateKey(date)).toBe(expected ? text.trim() : null);
  if (date) expect(date.getHours()).toBe(0);
});

it.each([
  [{}, null],
  [{ 'shoot-date': '2018-09-07' }, null],
  [{ 'shoot-date': '2018-09-07', 'shoot-date-auto': 'no' }, null],
  [{ 'shoot-date': '2018-09-07', 'shoot-date-auto': ' FALSE ' }, new Date(2018, 8, 7)],
  [{ 'shoot-date': '', 'shoot-date-auto': 'false' }, null],
  [{ 'shoot-date': '2018-02-30', 'shoot-date-auto': 'false' }, null],
])('the override of %j', (data, expected) => {
  expect(folderShootDateOverride(data, now)).toEqual(expected);
});

it('prefers the typed date, then the file, then its time', () => {
  const [override, autoDate, mtime] = [new Date(1), new Date(2), new Date(3)];
  expect(resolveShootDate({ override, autoDate, mtime })).toEqual({ date: override, origin: 'custom' });
  expect(resolveShootDate({ autoDate, mtime })).toEqual({ date: autoDate, origin: 'file' });
  expect(resolveShootDate({ mtime })).toEqual({ date: mtime, origin: 'mtime' });
  expect(resolveShootDate({})).toBeNull();
});

it('hands agencies the local day', () => {
  const lateEvening = new Date(2018, 8, 7, 23, 30);
  expect(shootDateToRaw({ date: lateEvening, origin: 'file' })).toBe('2018-09-07T00:00:00.000Z');
  expect(shootDateToRaw(null)).toBeUndefined();
});
