import { afterEach, expect, it, vi } from 'vitest';
import { refuse, serve } from '../../../tests/page/serve';
import { initI18n } from '../../lib/text/i18n';
import { allTasks } from '../tasks/task-store';
import { buildAcrossFoldersJob, postJob, shouldOpenProcessingPanel } from './job-request';

initI18n();
afterEach(() => vi.unstubAllGlobals());

const files = [{ path: '/a/1.jpg' }, { path: '/b/2.jpg', metadataComplete: false }];
const job = buildAcrossFoldersJob('adobe', files, {});
const coverage = { requested: 4, queued: 0, alreadyInFlight: 0, scheduledSkipped: 4 };

it('sends only incomplete files through AI first', () => {
  expect(job).toMatchObject({
    intent: 'tavik-submit',
    folder: '/a',
    files: ['/b/2.jpg'],
    readyFiles: ['/a/1.jpg'],
  });
  expect(buildAcrossFoldersJob('adobe', files.slice(0, 1), {}).intent).toBe('submit-only');
});

it.each([
  [{ job: { id: 'j' }, coverage }, { jobId: 'j', status: 200, coverage }, false],
  [{ job: { id: 'j' }, coverage: { ...coverage, queued: -1 } }, { jobId: 'j', status: 200 }, true],
  [
    refuse(400, { code: 'jobs.missingFiles', message: 'No files' }),
    { error: 'No files', status: 400 },
    false,
  ],
  [new Response('<html>'), { error: null, status: 200 }, false],
])('reads answer %#', async (answer, expected, opensPanel) => {
  serve({ 'POST /api/jobs': () => answer });
  const result = await postJob(job);
  expect([result, shouldOpenProcessingPanel(result)]).toEqual([expected, opensPanel]);
});

it('shows a job that has failed before the page could see it run', async () => {
  const row = { type: 'adobe', folder: '/a', files: [], status: 'error', error: 'No login' };
  serve({
    'POST /api/jobs': () => ({ job: { id: 'job-2' } }),
    'GET /api/processing/queue': () => ({
      tasks: [1, 2].map((n) => ({ ...row, id: `sq-${n}`, batchGroup: `job-${n}` })),
    }),
  });
  await postJob(job);
  await vi.waitFor(() => expect(allTasks()).toMatchObject([{ id: 'sq-2', error: 'No login' }]), 60_000);
});
