import { afterEach, expect, test } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase } from '../storage/database';
import { setSetting } from '../storage/settings';
import { agencyDayKey, agencyMidnightUtc, quotaStatus } from './shutterstock-quota';
import { getQuotaStatus, resolveQuotaConfig } from './shutterstock-quota-store';

afterEach(closeDatabase);

const NEW_YORK = 'America/New_York';

test.each([
  ['2026-08-15T03:34:54Z', NEW_YORK, '2026-08-14'],
  ['2026-08-15 03:34:54', NEW_YORK, '2026-08-14'],
  ['2026-08-15 04:00:00', NEW_YORK, '2026-08-15'],
  ['2026-08-14 22:00:00', 'Europe/Berlin', '2026-08-15'],
])('%s lies in %s on %s', (instant, zone, day) => {
  expect(agencyDayKey(instant, zone)).toBe(day);
});

test.each([
  ['2026-03-08', NEW_YORK, '2026-03-08T05:00:00Z'],
  ['2026-03-09', NEW_YORK, '2026-03-09T04:00:00Z'],
  ['2026-11-01', NEW_YORK, '2026-11-01T04:00:00Z'],
  ['2026-11-02', NEW_YORK, '2026-11-02T05:00:00Z'],
  ['2026-10-04', 'Australia/Sydney', '2026-10-03T14:00:00Z'],
])('%s begins in %s at %s, though the clocks change', (day, zone, instant) => {
  expect(agencyMidnightUtc(day, zone)).toEqual(new Date(instant));
});

test("counts the agency's last seven days and tells when slots come back", () => {
  const many = (count: number, submittedAt: string, filePath: string) =>
    Array.from({ length: count }, () => ({ submittedAt, filePath }));
  const rows = [
    ...many(12, '2026-08-10T15:00:00Z', 'a.WMV'),
    ...many(3, '2026-08-14T15:00:00Z', 'a.mp4'),
    ...many(7, '2026-08-09T03:50:00Z', 'evening before.jpg'),
    ...many(501, '2026-08-09T04:10:00Z', 'a.dng'),
  ];
  const now = new Date('2026-08-15T12:00Z');
  expect(quotaStatus(rows, 'video', now)).toMatchObject({
    used: 15,
    remaining: 85,
    nextCapacity: { at: new Date('2026-08-17T04:00Z'), slots: 12 },
  });
  expect(quotaStatus(rows, 'photo', now)).toMatchObject({ used: 501, remaining: 0 });
  expect(quotaStatus([], 'photo', now)).toMatchObject({ remaining: 500, nextCapacity: null });
});

test('reads only what was submitted, and only settings that make sense', () => {
  const db = openMemoryDatabase();
  const insert = db.prepare(
    "INSERT INTO shutter_submissions (file_path, status, submitted_at) VALUES (?, ?, datetime('now'))",
  );
  for (const status of ['submitted', 'completed', 'stamped', 'uploaded', 'failed'])
    insert.run(`/${status}.jpg`, status);
  setSetting('shutterstockQuotaTimeZone', ' ');
  setSetting('shutterstockQuotaPhotoCap', '10');
  setSetting('shutterstockQuotaVideoCap', '-1');
  expect(resolveQuotaConfig()).toEqual({
    timeZone: NEW_YORK,
    windowDays: 7,
    caps: { photo: 10, video: 100 },
  });
  expect(getQuotaStatus('photo')).toMatchObject({ used: 2, remaining: 8 });
  setSetting('shutterstockQuotaTimeZone', 'Nowhere/Land');
  expect(() => getQuotaStatus('photo')).toThrow('Nowhere/Land');
});
