import { afterEach, beforeEach, expect, it } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { serveRoutes } from '../../../tests/serve-routes';
import { closeDatabase, getDb } from '../../services/storage/database';
import { scheduleRoutes } from './schedule';

const { ask } = serveRoutes(scheduleRoutes);
beforeEach(() => void openMemoryDatabase());
afterEach(closeDatabase);

const [a, b] = ['/w/a.jpg', '/w/b.jpg'].map((filePath) => ({ filePath, agency: 'adobe' }));

it.each([
  ['POST', '', undefined, 'missingFiles'],
  ['POST', '', { filePaths: ['/a', 7], agency: 'adobe', scheduledAt: 'x' }, 'missingFiles'],
  ['POST', '', { filePaths: ['/a'] }, 'missingAgency'],
  ['POST', '', { filePaths: ['/a'], agency: 'adobe' }, 'missingScheduledAt'],
  ['POST', '/check-submitted', {}, 'missingAgency'],
  ['POST', '/check-submitted', { agency: 'adobe' }, 'missingFiles'],
  ['PATCH', '', { action: 'nonsense', keys: [] }, 'missingKeys'],
  ['PATCH', '', { action: 'reschedule', keys: [a] }, 'missingScheduledAt'],
  ['PATCH', '', { action: 'deleteKeys', keys: [a] }, 'invalidAction'],
  ['DELETE', '', { keys: [{ filePath: '/a' }] }, 'missingKeys'],
])('refuses %s %s %j', async (method, path, body, code) => {
  expect(await ask(method, `/api/schedule${path}`, body)).toMatchObject([
    400,
    { error: { code: `schedule.${code}` } },
  ]);
});

it('takes rows from their creation over a contested claim to their end', async () => {
  const schedule = async (method: string, body?: object, rest = '') =>
    (await ask(method, `/api/schedule${rest}`, body))[1];
  const files = { filePaths: ['/w/a.jpg', '/w/b.jpg'], agency: 'adobe' };
  expect(await schedule('POST', { ...files, scheduledAt: '2026-08-15 12:00' })).toEqual({ created: 2 });
  expect(await schedule('PATCH', { action: 'markFiring', keys: [a] })).toEqual({
    success: true,
    claimed: [a],
  });
  expect(await schedule('PATCH', { action: 'markFiring', keys: [a] })).toEqual({
    success: true,
    claimed: [],
  });
  expect(await schedule('PATCH', { action: 'markError', keys: [a, b] })).toEqual({
    success: true,
    written: [a],
  });

  getDb().exec(`INSERT INTO adobe_submissions (file_path, status) VALUES ('/W/B.jpg', 'completed')`);
  expect(await schedule('POST', files, '/check-submitted')).toEqual({ submitted: ['/w/b.jpg'] });
  expect(await schedule('GET', undefined, '?status=done')).toEqual({
    schedules: [expect.not.objectContaining({ metadata_complete: null })],
    timeZone: expect.any(String),
  });
  await schedule('DELETE', { keys: [b] });
  expect(await schedule('GET', undefined, '?status=whatever')).toMatchObject({
    schedules: [{ file_path: '/w/a.jpg', last_error: 'Submission failed', metadata_complete: null }],
  });
});
