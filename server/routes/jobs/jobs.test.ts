import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import Koa from 'koa';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { eventsIn } from '../../../tests/event-frames';
import { endRun, withScriptedRuns } from '../../../tests/scripted-runs';
import { readBody } from '../../lib/http/request-body';
import { getDb } from '../../services/storage/database';
import { jobRoutes } from './jobs';
import { processingQueueRoutes } from './processing-queue';

withScriptedRuns();

const QUEUE = '/api/processing/queue';
const SUBMIT = { intent: 'submit-only', agency: 'adobe', folder: '/p', files: ['a.jpg'] };
let server: Server;

beforeAll(async () => {
  const app = new Koa().use(readBody).use(jobRoutes.routes()).use(processingQueueRoutes.routes());
  server = createServer(app.callback());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});

afterAll(async () => {
  server.closeAllConnections();
  await new Promise((resolve) => server.close(resolve));
});

const addressOf = (path: string) => `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;

async function call(method: string, path: string, body?: object) {
  const headers = { 'Content-Type': 'application/json' };
  const response = await fetch(addressOf(path), { method, headers, body: body && JSON.stringify(body) });
  return { status: response.status, ...JSON.parse(await response.text()) };
}

test.each<[string, object | undefined, number, string]>([
  ['POST /api/jobs', undefined, 400, 'jobs.invalidIntent'],
  ['POST /api/jobs', { ...SUBMIT, folder: '', files: ['/p/a.jpg', 'C:b.jpg'] }, 400, 'jobs.missingFolder'],
  ['POST /api/jobs', { intent: 'tavik-submit', readyFiles: ['/p/a.jpg'] }, 400, 'jobs.missingFolder'],
  ['POST /api/jobs', { ...SUBMIT, files: [] }, 400, 'jobs.missingFiles'],
  ['POST /api/jobs', { ...SUBMIT, intent: 'tavik-submit', files: ['a.jpg', 7] }, 400, 'jobs.missingFiles'],
  [
    'POST /api/jobs',
    { ...SUBMIT, options: { contentTypeOverride: 'x' } },
    400,
    'jobs.invalidContentTypeOverride',
  ],
  ['POST /api/jobs', { ...SUBMIT, agency: 'pond5' }, 400, 'jobs.invalidAgency'],
  ['POST /api/jobs', { ...SUBMIT, intent: 'tavik-submit', agency: 'ai' }, 400, 'jobs.invalidAgency'],
  ['POST /api/jobs', { ...SUBMIT, agency: undefined }, 400, 'jobs.createFailed'],
  ['POST /api/jobs/stop-agency/pond5', undefined, 400, 'jobs.invalidAgency'],
  ['DELETE /api/jobs/none', undefined, 404, 'jobs.notFound'],
  ['DELETE /api/jobs/steps/none', undefined, 404, 'jobs.stepNotFound'],
  [`POST ${QUEUE}`, { type: 'ai', folder: '' }, 400, 'queue.missingTypeOrFolder'],
  [`POST ${QUEUE}`, { type: 'pond5', folder: '/p' }, 400, 'queue.invalidType'],
  [`POST ${QUEUE}`, { type: 'ai', folder: '/p', files: 'a.jpg' }, 400, 'queue.invalidFiles'],
  [`PATCH ${QUEUE}/none`, { status: 'waiting-ai' }, 400, 'queue.invalidStatus'],
  [`PATCH ${QUEUE}/none`, { status: 'done' }, 404, 'queue.taskNotFound'],
])('%s with %j is refused and leaves nothing behind', async (request, body, status, code) => {
  const [method = '', path = ''] = request.split(' ');
  expect(await call(method, path, body)).toMatchObject({ status, error: { code } });
  expect([getDb().prepare('SELECT * FROM jobs').all(), (await call('GET', QUEUE)).tasks]).toEqual([[], []]);
});

test('a job from its creation to its clearing', async () => {
  const files = ['C:\\shots\\a.jpg', 'D:\\b.jpg'];
  const created = await call('POST', '/api/jobs', {
    ...SUBMIT,
    folder: undefined,
    files,
    scheduleKeys: [{}],
  });
  expect(created).toMatchObject({ status: 201, job: { folder: 'C:\\shots' }, coverage: { queued: 2 } });
  expect(await call('GET', '/api/jobs')).toMatchObject({ steps: [{ status: 'running', files }] });
  const [task] = (await call('GET', QUEUE)).tasks;
  expect((await call('DELETE', `${QUEUE}/${task.id}`)).status).toBe(404);
  endRun('adobe');
  expect((await call('DELETE', `/api/jobs/${created.job.id}`)).status).toBe(409);
  expect((await call('POST', `/api/jobs/${created.job.id}/stop`)).status).toBe(404);
  await call('POST', '/api/jobs', SUBMIT);
  expect(await call('POST', '/api/jobs/stop-all')).toMatchObject({ stopped: 1 });
  expect(await call('POST', '/api/jobs/clear')).toMatchObject({ removed: 1 });
});

test('of two pages that claim a task one wins, and none can tie its task to a step', async () => {
  const { task } = await call('POST', QUEUE, { type: 'getty', folder: '/p', stepId: 'step-1' });
  expect(task).not.toHaveProperty('stepId');
  const claims = await Promise.all([1, 2].map(() => call('POST', `${QUEUE}/${task.id}/claim`)));
  expect(claims.map(({ status }) => status).sort()).toEqual([200, 409]);
});

test.each([
  ['/api/jobs/events', 'jobs'],
  [`${QUEUE}/events`, 'queue'],
])('%s begins with a snapshot and tells of a new job', async (path, name) => {
  const { body } = await fetch(addressOf(path));
  await call('POST', '/api/jobs', SUBMIT);
  let text = '';
  for await (const part of body!.pipeThrough(new TextDecoderStream())) {
    text += part;
    if (text.includes('"running"') && text.endsWith('\n\n')) break;
  }
  const types = eventsIn<{ type: string }>(text).map(({ type }) => type);
  expect([types[0], types.at(-1)]).toEqual([`${name}:snapshot`, `${name}:changed`]);
});
