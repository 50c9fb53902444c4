import { afterEach, expect, it, vi } from 'vitest';
import { serve } from '../../../tests/page/serve';
import { notify } from '../shell/toast';
import { initI18n } from '../text/i18n';
import { describeServerError, fetchJson, ServerError } from './api';

const texts: Record<string, string> = {
  'errors:folders.gone': 'The folder {{name}} is gone',
  'common:error.unknown': 'An unknown error occurred',
};
const t = (key: string, values: Record<string, unknown> = {}) =>
  texts[key]?.replace('{{name}}', String(values.name)) ?? String(values.defaultValue ?? key);

afterEach(() => {
  vi.unstubAllGlobals();
});

it.each([
  ['Plain.text', 'Plain.text'],
  [{ code: 'folders.gone', params: { name: 'A' } }, 'The folder A is gone'],
  [{ code: 'new.code', message: 'Said by the server' }, 'Said by the server'],
  [{ code: 'new.code' }, 'new.code'],
  [
    { code: 'folders.gone', params: { name: 'A' }, message: 'database or disk is full' },
    'The folder A is gone (database or disk is full)',
  ],
  [{ error: { code: 'folders.gone', params: { name: 'B' } } }, 'The folder B is gone'],
  [{ error: 'inner' }, 'inner'],
  [{ message: 'only this' }, 'only this'],
  [new TypeError('Failed to fetch'), 'errors:generic.brokenOff'],
  [42, 'An unknown error occurred'],
  [null, 'An unknown error occurred'],
])('words %j', (error, text) => {
  expect(describeServerError(error, t)).toBe(text);
});

it('throws a refusal as an error that can be worded', async () => {
  const refusal = { error: { code: 'folders.gone', message: 'gone', params: { name: 'C' }, root: '/c' } };
  serve({ 'GET /api/anything': () => Response.json(refusal, { status: 404 }) });
  const error = await fetchJson('/api/anything').catch((reason: unknown) => reason);
  expect(error).toBeInstanceOf(ServerError);
  expect(error).toMatchObject({
    status: 404,
    code: 'folders.gone',
    message: 'gone',
    details: { root: '/c' },
  });
  expect(describeServerError(error, t)).toBe('The folder C is gone');
});

it('throws when the answer is not JSON', async () => {
  serve({ 'GET /api/anything': () => new Response('<html>', { status: 502 }) });
  await expect(fetchJson('/api/anything')).rejects.toThrow('HTTP 502');
});

it.each([
  { count: 10, sent: true },
  { count: 40_000, sent: false },
])('sends the numbers of $count files: $sent', async ({ count, sent }) => {
  const files = Array.from({ length: count }, (_, at) => `/${'\u7167'.repeat(50)}/${at}`);
  const numbers = Object.fromEntries(files.map((file, at) => [file, at]));
  serve({
    'POST /api/files/delete': (body) => ({ ...body, files: files.length, numbers: 'numbers' in body }),
  });
  const answer = fetchJson('/api/files/delete', { method: 'POST', body: { files, numbers } });
  expect(await answer).toEqual({ files: count, numbers: sent });
});

it('names in one notice what several requests of a press have left out', async () => {
  initI18n();
  const notices = new Map<unknown, string>();
  vi.spyOn(notify, 'warning').mockImplementation(
    (text, options) => void notices.set(options?.id ?? text, text),
  );
  for (const names of ['%C3%BC%2C1.jpg', 'b.jpg', 'b.jpg, c.jpg']) {
    serve({ 'POST /api/jobs': () => Response.json({}, { headers: { 'X-Left-Out': names } }) });
    await fetchJson('/api/jobs', { method: 'POST' });
  }
  expect([...notices.values()]).toEqual([expect.stringMatching(/: ü,1\.jpg, b\.jpg, c\.jpg$/)]);
});
