import { appendFileSync, writeFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { openMemoryDatabase, storeSettings } from '../../../../tests/memory-database';
import { installLlamacppStandIn, ROUTER_PROGRAM } from '../../../../tests/stand-ins/models/llamacpp';
import { startModelServer } from '../../../../tests/stand-ins/models/model-server';
import { closeDatabase } from '../../../services/storage/database';
import { LLAMACPP_PORT } from '../../llamacpp/address';
import { stopOurSpawnedLlamacpp } from '../../llamacpp/router';
import { testExtractConnection, testVisionConnection } from '../../providers/configured-test';
import { preflightAi } from './preflight';

// The real port may belong to a Corvalo that runs on this computer.
vi.mock('../../llamacpp/address', async () => {
  const port = await (await import('../../../../tests/stand-ins/models/ollama-script')).freePort();
  const root = `http://127.0.0.1:${port}`;
  return { LLAMACPP_PORT: port, LLAMACPP_ROOT_URL: root, resolveLlamacppChatUrl: () => `${root}/v1` };
});

let router: ReturnType<typeof installLlamacppStandIn>;

beforeEach(() => {
  openMemoryDatabase();
  router = installLlamacppStandIn();
  storeSettings({ aiProvider: 'llamacpp' });
});

afterEach(async () => {
  await stopOurSpawnedLlamacpp();
  closeDatabase();
});

test('what is missing is named before anything starts; then the models of both steps are loaded', async () => {
  storeSettings({
    extractSeparateModel: 'true',
    extractProvider: 'llamacpp',
    extractLlamacppModel: 'qwen25-q4km',
  });
  appendFileSync(router.executable, '\n');
  expect(await preflightAi()).toEqual({ ok: false, code: 'llamacpp-not-provisioned' });
  writeFileSync(router.executable, ROUTER_PROGRAM);
  expect(await preflightAi()).toEqual({ ok: false, code: 'llamacpp-model-missing', detail: 'qwen25-q4km' });
  expect(router.journal('START')).toEqual([]);

  router.addModel('qwen25-q4km');
  expect(await preflightAi()).toEqual({ ok: true });
  const loads = router.journal('POST /models/load').map(({ body }) => body);
  expect(loads).toEqual([{ model: 'qat-q4kxl' }, { model: 'qwen25-q4km' }]);
});

test('both connection tests start the router and get in with its token', async () => {
  expect(await testExtractConnection()).toEqual({ ok: true, provider: 'api' });
  await stopOurSpawnedLlamacpp();
  expect(await testVisionConnection(true)).toMatchObject({
    ok: true,
    stages: [{ field: 'model', status: 'pass' }],
  });
});

test('a model that does not load, and a stranger on the port, are told as such', async () => {
  router.play({ broken: ['qat-q4kxl'] });
  expect(await preflightAi()).toMatchObject({
    code: 'llamacpp-model-load-failed',
    detail: expect.any(String),
  });
  await stopOurSpawnedLlamacpp();

  const stranger = await startModelServer({}, LLAMACPP_PORT);
  onTestFinished(stranger.close);
  expect(await preflightAi()).toEqual({
    ok: false,
    code: 'llamacpp-port-occupied',
    detail: String(process.pid),
  });
});
