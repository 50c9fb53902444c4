import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openMemoryDatabase, storeSettings } from '../../../tests/memory-database';
import { type ModelServer, startModelServer } from '../../../tests/stand-ins/models/model-server';
import { stopServices } from '../../startup';
import { setActiveBatchId } from '../core/batch-state';
import { unloadOllamaModels } from './unload';

let server: ModelServer;

beforeEach(async () => {
  server = await startModelServer({ models: ['a', 'b'] });
  openMemoryDatabase();
  storeSettings({ ollamaUrl: server.url, extractOllamaUrl: '', ollamaModel: 'a' });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});

afterEach(async () => {
  vi.useRealTimers();
  await stopServices();
  await server.close();
});

const unloaded = () => server.requests.map(({ body }) => `${body.model} ${body.keep_alive}`);

function runBatch(ms: number): void {
  setActiveBatchId('b');
  vi.advanceTimersByTime(ms);
  setActiveBatchId(null);
  unloadOllamaModels();
}

test('a model stays loaded from one batch to the next, and goes soon after the last', async () => {
  for (const ms of [9000, 1000, 9000]) {
    runBatch(ms);
    vi.advanceTimersByTime(1500);
  }
  expect(unloaded()).toEqual([]);
  vi.advanceTimersByTime(500);
  await vi.waitFor(() => expect(unloaded()).toEqual(['a 0']));
});

test('a model that the user has replaced meanwhile goes too', async () => {
  runBatch(1000);
  storeSettings({ ollamaModel: 'b' });
  runBatch(3000);
  // By itself each look would move the clock, and the next model goes soon.
  await vi.waitFor(() => expect(unloaded()).toEqual(['a 0']), { interval: 0 });
  vi.advanceTimersByTime(2000);
  await vi.waitFor(() => expect(unloaded()).toEqual(['a 0', 'b 0']));
});

test('the end of the program leaves no model loaded', async () => {
  runBatch(1000);
  vi.useRealTimers();
  await stopServices();
  expect(unloaded()).toEqual(['a 0']);
});
