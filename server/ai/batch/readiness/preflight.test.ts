import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { openMemoryDatabase, storeSettings } from '../../../../tests/memory-database';
import { type ModelServer, startModelServer } from '../../../../tests/stand-ins/models/model-server';
import { freePort, installOllamaScript } from '../../../../tests/stand-ins/models/ollama-script';
import { closeDatabase } from '../../../services/storage/database';
import { getOurSpawnedPid, pingOllama, stopOurSpawnedOllama } from '../../ollama/ollama-server';
import { preflightAi } from './preflight';

// The seconds between two looks at a starting server can be left out where it is never going to answer.
const pauses = vi.hoisted(() => ({ skipped: false }));
vi.mock('../../../lib/waits', async (original) => {
  const waits = await original<typeof import('../../../lib/waits')>();
  return {
    ...waits,
    sleep: (ms: number, signal?: AbortSignal) => waits.sleep(pauses.skipped ? 0 : ms, signal),
  };
});
// The address of "another computer" must not be looked for.
process.env.CVO_SMOKE_HOST_RESOLVER_RULES = 'MAP * ~NOTFOUND, EXCLUDE 127.0.0.1';

let server: ModelServer;

beforeEach(async () => {
  openMemoryDatabase();
  server = await startModelServer();
  storeSettings({ ollamaUrl: server.url });
});

afterEach(async () => {
  await Promise.all([stopOurSpawnedOllama(), server.close()]);
  pauses.skipped = false;
  vi.unstubAllEnvs();
  closeDatabase();
});

async function ollamaOnPath(name: string, silent = false) {
  const script = await installOllamaScript(join(process.env.HOME!, name), { silent });
  vi.stubEnv('PATH', script.searchPath);
  return script;
}

test('a running Ollama must have both models, under their exact names', async () => {
  // It has three seconds to answer, which says nothing on a busy machine.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  expect(await preflightAi()).toEqual({ ok: true });
  storeSettings({
    extractSeparateModel: 'true',
    extractOllamaUrl: `${server.url}/`,
    extractOllamaModel: 'qwen2.5',
  });
  expect(await preflightAi()).toEqual({ ok: false, code: 'model-missing', detail: 'qwen2.5' });
  server.state.models = [];
  expect((await preflightAi()).detail).toBe('qwen3-vl:2b-instruct');
  server.state.fault = () => ({ status: 200, body: 'no list' });
  expect(await preflightAi()).toEqual({ ok: true });
});

test('two who need Ollama start one, and that is stopped again', async () => {
  const script = await ollamaOnPath('good');
  storeSettings({ ollamaUrl: script.url });
  expect(await Promise.all([preflightAi(), preflightAi()])).toEqual([{ ok: true }, { ok: true }]);
  expect(script.starts()).toEqual([getOurSpawnedPid()]);
  await stopOurSpawnedOllama();
  await expect.poll(() => pingOllama(script.url)).toBe(false);
});

test('says why Ollama does not come up', async () => {
  pauses.skipped = true;
  const script = await ollamaOnPath('silent', true);
  storeSettings({ ollamaUrl: 'http://studio.example:11434' });
  expect([(await preflightAi()).code, getOurSpawnedPid()]).toEqual(['start-timeout', null]);

  storeSettings({ ollamaUrl: script.url });
  expect(await preflightAi()).toEqual({ ok: false, code: 'start-timeout' });

  storeSettings({ ollamaUrl: server.url });
  server.state.fault = () => ({ status: 500 });
  expect(await preflightAi()).toEqual({ ok: false, code: 'foreign-owner', detail: String(process.pid) });

  storeSettings({ ollamaUrl: `http://127.0.0.1:${await freePort()}` });
  vi.stubEnv('PATH', '/nowhere');
  expect(await preflightAi()).toEqual({ ok: false, code: 'not-installed' });

  storeSettings({ ollamaRuntimeSource: 'pinned' });
  expect(await preflightAi()).toEqual({ ok: false, code: 'pinned-not-provisioned' });
});

test('the cloud needs nothing; llama.cpp in either step decides alone', async () => {
  storeSettings({ aiProvider: 'api', aiApiUrl: server.apiUrl });
  expect(await preflightAi()).toEqual({ ok: true });
  storeSettings({ aiProvider: 'ollama', extractSeparateModel: 'true', extractProvider: 'llamacpp' });
  expect(await preflightAi()).toEqual({ ok: false, code: 'llamacpp-not-provisioned' });
  vi.stubEnv('APPDATA', join(process.env.HOME!, 'a#b'));
  expect(await preflightAi()).toMatchObject({
    code: 'llamacpp-path-unsupported',
    detail: expect.stringContaining('a#b'),
  });
  expect(server.requests).toEqual([]);
});

test('a cloud key that is locked is told as such, but only where it is needed', async () => {
  storeSettings({ aiProvider: 'api', aiApiKey: 'sealed:v1:AAAA', extractApiKey: 'sealed:v1:AAAA' });
  expect(await preflightAi()).toEqual({ ok: false, code: 'api-key-locked' });
  storeSettings({ aiApiKey: 'entered anew' });
  expect(await preflightAi()).toEqual({ ok: true });
});
