import { act } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serve } from '../../../../tests/page/serve';
import { serveEvents } from '../../../../tests/page/server-events';
import { fileAt, inPage } from '../../../../tests/page/test-page';
import { registerPendingSettingFlush } from '../../../lib/client/pending-writes';
import { notify } from '../../../lib/shell/toast';
import { registerRunRefresh } from '../run-refresh';
import { useDeliveryRuns } from '../use-delivery-runs';
import type { UploadInputs } from '../use-upload-targets';
import { DREAMSTIME_RUN_CONFIG } from './dreamstime';
import { attachToRun, type UntrackedRunConfig } from './untracked-run';
import { type UploadApplyRunConfig, useUploadApplyRun } from './upload-apply';

const FINAL = { type: 'pipeline:stage-changed', stage: 'completed', message: 'All done', outcome: 'ok' };
const FAILURE = { type: 'pipeline:error', error: 'Login refused' };
const UPLOADING = {
  type: 'pipeline:stage-changed',
  stage: 'uploading',
  message: 'English',
  code: 'dreamstime.progress.uploading',
  params: { current: 1, total: 2 },
};
const FILES = [fileAt('/p/a.jpg'), fileAt('/p/b.jpg', { untrackedUploads: ['dreamstime'] })];

const toast = vi.spyOn(notify, 'error').mockImplementation(() => {});
const dismiss = vi.spyOn(notify, 'dismiss').mockImplementation(() => {});
const pass = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

/** Its stream ends after what it has, as a broken one does. */
let server: { running: boolean; events: object[]; refusal?: Response; started: object[] };
let asked: string[];

beforeEach(() => {
  vi.useFakeTimers();
  toast.mockClear();
  server = { running: false, events: [], started: [] };
  asked = serve({
    'GET /api/settings': () => ({ dreamstime_ftp_user: '1', dreamstime_ftp_pass: 'x' }),
    'GET /api/dreamstime/status': () => ({ running: server.running }),
    'GET /api/dreamstime/events': () =>
      new Response(server.events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('')),
    'POST /api/dreamstime/stop': () => ({}),
    'POST /api/dreamstime/upload-apply': (body) => {
      server.started.push(body);
      server.running = !server.refusal;
      return server.refusal ?? {};
    },
  });
});

afterEach(async () => {
  server.running = false;
  await pass(2000);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

async function card(config: UploadApplyRunConfig = DREAMSTIME_RUN_CONFIG) {
  const inputs: UploadInputs = { folder: '/p', selectedFiles: FILES, folderFiles: FILES };
  const { result, rerender } = inPage().render((now: UploadInputs) => useUploadApplyRun(now, config), inputs);
  await pass();
  return { result, show: (change: Partial<UploadInputs>) => rerender({ ...inputs, ...change }) };
}

test('sends nothing that another page has sent while the question was open', async () => {
  const files = [fileAt('/p/a.jpg'), fileAt('/p/c.jpg')];
  const { result, show } = await card();
  show({ selectedFiles: files, folderFiles: files });
  act(() => result.current.uploadAndApply());
  const now = [fileAt('/p/a.jpg', { untrackedUploads: ['dreamstime'] }), files[1]!];
  show({ selectedFiles: [], folderFiles: now });
  expect(result.current.confirm).toMatchObject({ names: ['c.jpg'], leftOutCount: 1 });
  act(() => result.current.confirmUpload());
  await pass();
  expect(server.started).toMatchObject([{ files: ['c.jpg'] }]);
});

test('asks anew when another file has got the name of one in the question', async () => {
  const events = serveEvents();
  const { result } = await card();
  act(() => result.current.uploadAndApply());
  expect(result.current.confirm).not.toBeNull();
  act(() => events.tell('status', { type: 'files:came', paths: ['/p/a.jpg'] }));
  expect(result.current.confirm).toBeNull();
});

test('sends what was asked about, and finds the end although the stream broke', async () => {
  const refreshed = vi.fn();
  const leave = registerRunRefresh(refreshed);
  const { result, show } = await card();
  expect(result.current.countLabel).toBe('(1/2)');
  act(() => result.current.uploadAndApply());
  show({ selectedFiles: [fileAt('/p/other.jpg')] });
  server.events = [UPLOADING];
  act(() => result.current.confirmUpload('editorial'));
  await pass(5000);
  expect(server.started).toEqual([
    { folder: '/p', files: ['a.jpg'], mode: 'upload-apply', contentTypeOverride: 'editorial' },
  ]);
  expect(result.current).toMatchObject({ running: true, progress: 'Uploading 1 of 2' });

  Object.assign(server, { running: false, events: [UPLOADING, FINAL] });
  await pass(2000);
  expect(result.current).toMatchObject({ running: false, summary: { text: 'All done', tone: 'success' } });
  expect(refreshed.mock.calls).toEqual([[['a.jpg']]]);
  leave();
});

test('follows a run that another page has started', async () => {
  const events = serveEvents();
  const { result } = await card();
  inPage().render(() => useDeliveryRuns());
  await pass();
  Object.assign(server, { running: true, events: [UPLOADING] });
  events.tell('status', { type: 'untracked-run:started' });
  await pass();
  expect(result.current).toMatchObject({ running: true, progress: 'Uploading 1 of 2' });
});

test('starts only when what was typed is stored', async () => {
  const { result } = await card();
  const leave = registerPendingSettingFlush(() => new Promise((stored) => setTimeout(stored, 500)));
  act(() => result.current.applyCsv());
  await pass(499);
  leave();
  expect([result.current.running, server.started]).toEqual([true, []]);
  await pass(1);
  expect(server.started).toHaveLength(1);
});

test('drops the question with its folder, and starts nothing across folders or without a login', async () => {
  const { result, show } = await card();
  act(() => result.current.uploadAndApply());
  show({ folder: '/q' });
  show({ folder: '/p' });
  expect(result.current.confirm).toBeNull();
  show({ selectedFiles: [...FILES, fileAt('/q/c.jpg')] });
  act(() => result.current.applyCsv());
  expect(result.current.spansFolders).toBe(true);

  const locked = await card({ ...DREAMSTIME_RUN_CONFIG, credentials: () => ['unset'] });
  act(() => locked.result.current.applyCsv());
  await pass();
  expect(toast).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('account number and password'));
  expect(server.started).toEqual([]);
});

const PLAIN: UntrackedRunConfig = { agency: 'dreamstime' };
const STICKY = { id: 'run-error:dreamstime', duration: Number.POSITIVE_INFINITY };

test.each([
  ['an error', DREAMSTIME_RUN_CONFIG, [FAILURE], false, 'Login refused', [['Login refused', STICKY]]],
  ['an error after Stop', DREAMSTIME_RUN_CONFIG, [FAILURE], true, 'Login refused', []],
  ['silence', DREAMSTIME_RUN_CONFIG, [], false, expect.stringContaining('without reporting a result'), []],
  ['an error without a wording', PLAIN, [FAILURE], false, 'Login refused', [['Login refused', STICKY]]],
  ['silence without a wording', PLAIN, [], false, undefined, []],
])('a run that ends with %s', async (_, config, events, isStopped, summary, toasts) => {
  const { result } = await card(config);
  act(() => result.current.applyCsv());
  for (let presses = isStopped ? 2 : 0; presses > 0; presses--) act(() => result.current.stop());
  await pass();
  Object.assign(server, { running: false, events });
  await pass(2000);
  expect(server.started).toEqual([{ folder: '/p', files: ['a.jpg', 'b.jpg'], mode: 'apply-only' }]);
  expect(asked.filter((name) => name.endsWith('/stop'))).toHaveLength(isStopped ? 1 : 0);
  expect(result.current.summary?.text).toEqual(summary);
  expect(toast.mock.calls).toEqual(toasts);

  dismiss.mockClear();
  act(() => result.current.applyCsv());
  await pass();
  expect(dismiss).toHaveBeenCalledExactlyOnceWith(STICKY.id);
});

test('words a refused start, and takes up a run that is going but none that is over', async () => {
  server.refusal = Response.json({ error: 'raw', code: 'busy' }, { status: 409 });
  server.events = [FAILURE];
  const { result } = await card({ ...DREAMSTIME_RUN_CONFIG, formatError: (_, { code }) => `worded ${code}` });
  act(() => result.current.applyCsv());
  await pass();
  expect(toast.mock.calls).toEqual([['worded busy']]);
  expect(result.current).toMatchObject({ running: false, summary: null });

  Object.assign(server, { running: true, events: [UPLOADING] });
  void attachToRun(DREAMSTIME_RUN_CONFIG);
  await pass();
  expect(result.current).toMatchObject({ running: true, progress: 'Uploading 1 of 2' });
});
