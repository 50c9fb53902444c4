import { resolve } from 'node:path';
import { expect, it } from 'vitest';
import {
  addScheduleRow,
  endRun,
  runs,
  stepsOf,
  taskStates,
  withScriptedRuns,
} from '../../../tests/scripted-runs';
import { serveRoutes } from '../../../tests/serve-routes';
import { createJob, getActiveJobs } from '../../services/job-coordinator';
import { addTask, listTasks } from '../../services/status-controller/queue/processing-queue';
import { getDb } from '../../services/storage/database';
import { scheduleRoutes } from './schedule';

const { ask } = serveRoutes(scheduleRoutes);
withScriptedRuns();

const a = { filePath: '/w/a.jpg', agency: 'adobe' };
const b = { filePath: '/w/b.jpg', agency: 'adobe' };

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

it.each([
  ['all are cleared', { cleared: [a, b] }, true, 0],
  ['they are cleared one by one', { before: [a], cleared: [b] }, true, 0],
  ['one has been sent by then', { cleared: [a, b], sent: ['/w/a.jpg'] }, true, 0],
  ['all have been sent by then', { cleared: [a, b], sent: ['/w/a.jpg', '/w/b.jpg'] }, false, 0],
  ['one was scheduled anew meanwhile', { cleared: [a, b], anew: ['/w/a.jpg'] }, true, 0],
  ['one is left', { cleared: [a] }, false, 1],
  ['it also sends another', { cleared: [a, b], others: ['c.jpg'] }, false, 2],
])(
  'a run ends when all that it was to send is cleared, but not for a part, nor once it has sent all: %s',
  async (_, {
    before = [],
    cleared,
    sent = [],
    anew = [],
    others = [],
  }: {
    before?: object[];
    cleared: object[];
    sent?: string[];
    anew?: string[];
    others?: string[];
  }, ends, stillSent) => {
    const job = { intent: 'submit-only', agency: 'adobe', folder: '/w' } as const;
    for (const { filePath } of [a, b]) addScheduleRow(filePath);
    createJob({ ...job, files: ['a.jpg', 'b.jpg', ...others], scheduleKeys: [a, b] });
    for (const path of sent)
      getDb()
        .prepare(`INSERT INTO adobe_submissions (file_path, status) VALUES (?, 'submitted')`)
        .run(resolve(path));
    await ask('POST', '/api/schedule', { filePaths: anew, agency: 'adobe', scheduledAt: '2037-03-07 09:00' });
    await ask('DELETE', '/api/schedule', { keys: before });
    expect(await ask('DELETE', '/api/schedule', { keys: cleared })).toEqual([
      200,
      { success: true, stillSent },
    ]);
    expect(runs.active.get('adobe')?.askedToStop).toBe(ends);
  },
);

it('a run goes on for a file that was cleared and is due again', async () => {
  const job = { intent: 'submit-only', agency: 'adobe', folder: '/w' } as const;
  for (const { filePath } of [a, b]) addScheduleRow(filePath);
  createJob({ ...job, files: ['a.jpg', 'b.jpg'], scheduleKeys: [a, b] });
  await ask('DELETE', '/api/schedule', { keys: [a] });
  addScheduleRow('/w/a.jpg');
  createJob({ ...job, files: ['a.jpg'], scheduleKeys: [a] });
  await ask('DELETE', '/api/schedule', { keys: [b] });
  expect(runs.active.get('adobe')?.askedToStop).toBe(false);
});

it('a run that somebody has started by hand goes on when a schedule of its files is cleared', async () => {
  const job = { intent: 'submit-only', agency: 'adobe', folder: '/w' } as const;
  createJob({ ...job, files: ['a.jpg'] });
  addScheduleRow('/w/a.jpg');
  createJob({ ...job, files: ['a.jpg'], scheduleKeys: [a] });
  // "Submit to" has no job.
  addTask({ type: 'getty', folder: '/w', files: ['a.jpg', 'x.jpg'], status: 'running' });
  const keys = [a, { ...a, agency: 'getty' }];
  expect(await ask('DELETE', '/api/schedule', { keys })).toMatchObject([200, { stillSent: 2 }]);
  expect(runs.active.get('adobe')?.askedToStop).toBe(false);
});

it('a job that still waits for its turn goes when its schedule is cleared', async () => {
  const job = { intent: 'submit-only', agency: 'adobe', folder: '/w' } as const;
  createJob({ ...job, files: ['x.jpg'] });
  addScheduleRow('/w/a.jpg');
  createJob({ ...job, files: ['a.jpg'], scheduleKeys: [a] });
  await ask('DELETE', '/api/schedule', { keys: [a] });
  expect([taskStates(), getActiveJobs().length]).toEqual([['adobe running'], 1]);
});

it('a job that still waits for its turn goes without what is cleared or has a new time', async () => {
  const job = { intent: 'submit-only', agency: 'adobe', folder: '/w' } as const;
  createJob({ ...job, files: ['x.jpg'] });
  const files = ['a.jpg', 'b.jpg', 'c.jpg'];
  for (const file of files) addScheduleRow(`/w/${file}`);
  const scheduleKeys = files.map((file) => ({ filePath: `/w/${file}`, agency: 'adobe' }));
  createJob({ ...job, files, scheduleKeys });
  createJob({ ...job, files: ['y.jpg'] });
  await ask('DELETE', '/api/schedule', { keys: [a] });
  const tomorrow = { agency: 'adobe', scheduledAt: '2037-03-07 09:00' };
  await ask('POST', '/api/schedule', { ...tomorrow, filePaths: ['/w/b.jpg'] });
  expect(listTasks().map((task) => task.files)).toEqual([['x.jpg'], ['c.jpg'], ['y.jpg']]);
  endRun('adobe');
  expect(runs.active.get('adobe')?.files).toEqual(['c.jpg']);
  await ask('DELETE', '/api/schedule', { keys: [scheduleKeys[2]] });
  expect(runs.active.get('adobe')?.askedToStop).toBe(true);
});

it('another agency still gets the texts that a cleared schedule has waited for', async () => {
  addTask({ type: 'ai', folder: '/w', files: ['a.jpg'] });
  for (const agency of ['adobe', 'getty'] as const) {
    addScheduleRow('/w/a.jpg', 'firing', agency);
    const scheduleKeys = [{ filePath: '/w/a.jpg', agency }];
    createJob({ intent: 'submit-only', agency, folder: '/w', files: ['a.jpg'], scheduleKeys });
  }
  await ask('DELETE', '/api/schedule', { keys: [a] });
  expect(getActiveJobs().map(stepsOf)).toEqual([
    ['ai running', 'adobe stopped'],
    ['ai queued', 'getty pending'],
  ]);
});
