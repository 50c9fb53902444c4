import { afterEach, describe, expect, test, vi } from 'vitest';
import { enabledAgencyIds } from './agency-switches';
import { foreignScheduleZone, scheduleTimeNow, setScheduleZone } from './schedule-clock';
import {
  allAiBlocked,
  bucketScheduleRows,
  composeScheduleTime,
  earliestPerAgency,
  groupScheduleRowsByAgency,
  groupScheduleRowsByAgencyDay,
  isFinalForAgency,
  isNotSubmittedNorScheduled,
  isSubmittedOrApproved,
  isUnscheduledFor,
  isValidMinute,
  nextWholeHour,
  pendingScheduledPaths,
  type SchedulableFile,
  type ScheduleRow,
  schedulableFiles,
  scheduleKeysFor,
  scheduleTimePart,
  splitFolderAndName,
} from './schedule-rules';

function row(
  agency: ScheduleRow['agency'],
  scheduled_at: string,
  more: Partial<ScheduleRow> = {},
): ScheduleRow {
  const file_path = `/photos/${agency}.jpg`;
  const stamps = { last_error: null, created_at: '', updated_at: '' };
  return { file_path, agency, scheduled_at, status: 'pending', ...stamps, ...more };
}

describe('times', () => {
  const YORK = 'America/New_York';
  afterEach(() => {
    vi.unstubAllEnvs();
    setScheduleZone();
  });

  // Neither the UTC of a test machine nor the zone of the page may stand in for the zone at home.
  test.each([
    ['Asia/Hong_Kong', YORK],
    [YORK, undefined],
  ])('on a page in %s go by the clock in %s', (own, home) => {
    vi.stubEnv('TZ', own);
    setScheduleZone(home);
    vi.setSystemTime('2026-07-03T02:21:00Z');
    expect([scheduleTimeNow(), foreignScheduleZone()]).toEqual(['2026-07-02 22:21', home]);
    vi.setSystemTime('2026-12-31T05:05:00Z');
    expect(scheduleTimeNow()).toBe('2026-12-31 00:05');
    vi.useRealTimers();
  });

  test.each([
    ['2027-01-01T04:30:00Z', '2027-01-01 00'],
    ['2026-03-01T15:00:00Z', '2026-03-01 11'],
    ['2026-03-08T06:30:00Z', '2026-03-08 03'],
    ['2026-11-01T05:30:00Z', '2026-11-01 02'],
  ])('the whole hour after %s', (now, expected) => {
    setScheduleZone(YORK);
    const { date, hour, minute } = nextWholeHour(new Date(now));
    expect([`${date} ${hour}`, minute]).toEqual([expected, '00']);
  });

  test('minutes are 0 to 59', () => {
    expect(['7', '07', ' 59 '].filter(isValidMinute)).toHaveLength(3);
    expect(['60', '', '5.5', '-1', '007'].filter(isValidMinute)).toEqual([]);
  });

  test.each([
    ['2026-03-01', '9', '5', '2026-03-01 09:05'],
    ['2026-03-01', '9', '75', undefined],
    ['', '9', '5', undefined],
    ['2026-00-01', '9', '5', undefined],
  ])('%s at %s:%s', (date, hour, minute, expected) => {
    expect(composeScheduleTime(date, hour, minute)).toBe(expected);
    if (expected) expect(scheduleTimePart(expected)).toBe('09:05');
  });
});

describe('files', () => {
  test('a rejection is final, but not a submission', () => {
    const rejected = { shutterstockStatus: 2, shutterstockApproval: 'rejected' };
    expect(isFinalForAgency(rejected, 'shutterstock')).toBe(true);
    expect(isSubmittedOrApproved(rejected, 'shutterstock')).toBe(false);
    expect(isFinalForAgency({ shutterstockStatus: 3 }, 'shutterstock')).toBe(true);
  });

  test('a file that waits for its time is neither free to schedule nor untouched', () => {
    const planned = (status: string) =>
      ({ scheduled: { adobe: { status, scheduledAt: '2026-03-01 09:00' } } }) as unknown as SchedulableFile;
    const isFree = (file: SchedulableFile) => [
      isUnscheduledFor(file, 'adobe'),
      isNotSubmittedNorScheduled(file, 'adobe'),
    ];
    expect(isFree(planned('snoozed'))).toEqual([false, false]);
    expect(isFree(planned('error'))).toEqual([true, true]);
    expect(isFree({ adobeStatus: 2 })).toEqual([true, false]);
    expect(isFree({ adobeStatus: 3 })).toEqual([false, false]);
  });

  test('only Adobe Stock takes AI-generated work', () => {
    const files = [{ aiGenerated: true }, { aiGenerated: false, gettyStatus: 3 }, { aiGenerated: false }];
    expect(schedulableFiles(files, 'getty')).toEqual([files[2]]);
    expect(schedulableFiles([...files, { mediaType: 'raw' }], 'adobe')).toEqual(files);
    expect(allAiBlocked([files[0]!], 'shutterstock')).toBe(true);
    expect(allAiBlocked([], 'shutterstock')).toBe(false);
  });

  test('the switch "shutter" stands for the agency "shutterstock"', () => {
    expect(enabledAgencyIds({ adobe: false, shutter: true, getty: true })).toEqual(['shutterstock', 'getty']);
  });
});

test.each([
  ['/photos/sea\\a.jpg', { folder: '/photos', filename: 'sea\\a.jpg' }],
  ['D:\\Photos\\a.jpg', { folder: 'D:\\Photos', filename: 'a.jpg' }],
  ['a.jpg', { folder: '', filename: 'a.jpg' }],
])('splits %s', (path, parts) => {
  expect(splitFolderAndName(path)).toEqual(parts);
});

describe('rows', () => {
  test('the earliest time of each agency fires first, all its files together', () => {
    const rows = [
      row('adobe', '2026-03-01 09:00'),
      row('shutterstock', '2026-03-01 10:00'),
      row('adobe', '2026-03-01 09:00', { file_path: '/photos/b.jpg' }),
      row('shutterstock', '2026-03-01 08:00'),
    ];
    expect(earliestPerAgency(rows)).toEqual([rows[0], rows[2], rows[3]]);
  });

  test('sorts rows into buckets by day', () => {
    const now = '2026-03-02 12:00';
    const rows = {
      today: row('adobe', '2026-03-02 08:00'),
      overdue: row('adobe', '2026-03-01 08:00'),
      upcoming: row('adobe', '2026-03-03 08:00'),
      error: row('adobe', '2026-03-03 08:00', { status: 'error' }),
    };
    const cancelled = row('adobe', '2026-03-02 08:00', { status: 'cancelled' });
    expect(bucketScheduleRows([...Object.values(rows), cancelled], now)).toEqual({
      today: [rows.today],
      overdue: [rows.overdue],
      upcoming: [rows.upcoming],
      error: [rows.error],
    });
  });

  test('are found by the exact path', () => {
    const rows = [row('adobe', '2026-03-01 09:00'), row('getty', '2026-03-01 09:00', { status: 'firing' })];
    expect(scheduleKeysFor(rows, ['/Photos/adobe.jpg', '/photos/getty.jpg'], ['adobe', 'getty'])).toEqual([
      { filePath: '/photos/getty.jpg', agency: 'getty' },
    ]);
    expect(pendingScheduledPaths(rows, ['/photos/getty.jpg', '/photos/adobe.jpg'], 'getty')).toEqual([]);
    expect(pendingScheduledPaths(rows, ['/photos/adobe.jpg'], 'adobe')).toEqual(['/photos/adobe.jpg']);
  });

  test('are grouped by agency and day in the order in which they come', () => {
    const rows = [
      row('getty', '2026-03-02 09:00'),
      row('adobe', '2026-03-01 09:00'),
      row('getty', '2026-03-02 18:00'),
      row('getty', '2026-03-03 09:00'),
    ];
    const groups = groupScheduleRowsByAgencyDay(rows);
    expect(groups.map(({ agency, date, rows }) => [agency, date, rows.length])).toEqual([
      ['getty', '2026-03-02', 2],
      ['adobe', '2026-03-01', 1],
      ['getty', '2026-03-03', 1],
    ]);
    expect(
      groupScheduleRowsByAgency(rows).map(({ agency, folder, keys }) => [agency, folder, keys.length]),
    ).toEqual([
      ['getty', '/photos', 3],
      ['adobe', '/photos', 1],
    ]);
  });
});
