import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import Koa from 'koa';
import { afterAll, afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { installLlamacppStandIn } from '../../../tests/stand-ins/models/llamacpp';
import { setActiveBatchId } from '../../ai/core/batch-state';
import { inTurn } from '../../ai/llamacpp/install/fetching';
import { downloadLlamacppEntry } from '../../ai/llamacpp/install/model-download';
import { recordProcess } from '../../ai/llamacpp/process-record';
import { getAppDataDir } from '../../lib/app-data-dir';
import { readBody } from '../../lib/http/request-body';
import { llamacppRoutes } from './llamacpp';

vi.mock('../../ai/llamacpp/install/model-download', async (original) => ({
  ...(await original<object>()),
  downloadLlamacppEntry: vi.fn(),
}));

const server = new Koa().use(readBody).use(llamacppRoutes.routes()).listen(0, '127.0.0.1');
await once(server, 'listening');
const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api/ai/llamacpp/`;

const get = async (route: string) => (await fetch(base + route)).json();
const post = (route: string, body?: object, signal?: AbortSignal) =>
  fetch(base + route, {
    method: 'POST',
    signal,
    ...(body && { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }),
  });
const answerOf = async (response: Response) => [response.status, await response.json()];

afterEach(() => {
  vi.unstubAllEnvs();
  setActiveBatchId(null);
  rmSync(getAppDataDir(), { recursive: true, force: true });
});

afterAll(() => void server.close());

it('tells what is installed', async () => {
  expect(await get('status')).toMatchObject({
    runtimeInstalled: false,
    available: process.platform !== 'linux',
    selectedAsset: null,
    installedEntries: [],
  });
  const { asset } = installLlamacppStandIn({ entries: ['qwen25-q4km'] });
  expect(await get('status')).toMatchObject({
    runtimeInstalled: true,
    available: true,
    backend: 'CPU',
    selectedAsset: asset,
    installedEntries: ['qwen25-q4km'],
    requiredBytes: 3_236_974_688,
  });
  expect(await get('models')).toMatchObject({
    models: [
      { id: 'qat-q4kxl', vision: true, installed: false, requiredBytesWithoutDraft: 3_177_739_040 },
      { id: 'qwen3vl-2b-q8', vision: true, installed: false },
      { id: 'qwen25-q4km', vision: false, installed: true },
    ],
  });
});

it.runIf(process.platform === 'linux')(
  'ends the stream with the reason where there is no build',
  async () => {
    expect(await (await post('provision-runtime')).text()).toBe(
      'data: {"phase":"detect","done":false}\n\n' +
        `data: {"done":true,"reason":"unsupported-os","error":"linux/${process.arch} is not a supported llama.cpp platform."}\n\n`,
    );
  },
);

it.each(['provision-runtime', 'download-model'])(
  '%s fetches nothing into a folder with "#"',
  async (route) => {
    vi.stubEnv('HOME', `${process.env.HOME}/a#b`);
    expect(await (await post(route)).text()).toMatch(
      /^data: {"done":true,"reason":"path-unsupported-chars".*\n\n$/,
    );
  },
);

it('downloads the default model unless another is named, until the client leaves', async () => {
  expect(await answerOf(await post('download-model', { model: 'x' }))).toEqual([
    400,
    { error: { code: 'unknown_model', message: 'No catalogue entry named "x".' } },
  ]);
  const download = vi.mocked(downloadLlamacppEntry).mockImplementation(async (_, report, signal) => {
    report({ phase: 'download' });
    await once(signal!, 'abort');
    throw new Error('cancelled');
  });
  const client = new AbortController();
  await (await post('download-model', undefined, client.signal)).body!.getReader().read();
  const [entry, , signal] = download.mock.lastCall!;
  expect([entry.id, signal!.aborted]).toEqual(['qat-q4kxl', false]);
  client.abort();
  await once(signal!, 'abort');
});

it.each([
  ['runtime', {}, { runtimeInstalled: false, installedEntries: ['qat-q4kxl'] }],
  ['models', { freedBytes: 3_236_974_688 }, { runtimeInstalled: true, installedEntries: [] }],
] as const)('deletes the %s after stopping the router, but not while in use', async (place, more, after) => {
  const { asset } = installLlamacppStandIn();
  const router = spawn('sleep', ['600']);
  onTestFinished(() => void router.kill());
  await recordProcess(router.pid!, asset, '0');
  const remove = async () => answerOf(await post(`delete-${place}`));

  setActiveBatchId('batch');
  expect(await remove()).toMatchObject([409, { error: { code: 'batch_active' } }]);
  setActiveBatchId(null);
  expect(await inTurn(place, remove)).toMatchObject([409, { error: { code: 'download_active' } }]);
  expect(router.signalCode).toBeNull();

  expect(await remove()).toEqual([200, { ok: true, ...more }]);
  expect(router.signalCode).toBe('SIGTERM');
  expect(await get('status')).toMatchObject(after);
});
