import { mkdtempSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BatchProgress } from '../../../common/ai/batch';
import { openMemoryDatabase, storeSettings } from '../../../tests/memory-database';
import { installLlamacppStandIn } from '../../../tests/stand-ins/models/llamacpp';
import { STOCK_REPLY } from '../../../tests/stand-ins/models/model-server';
import { getAppDataDir } from '../../lib/app-data-dir';
import { fileLocksFree } from '../../lib/turns/file-lock';
import { shutdownExifTool } from '../../services/media/exiftool-client';
import { stopFileUpdates } from '../../services/metadata/embedded/file-updates';
import { closeDatabase } from '../../services/storage/database';
import { stopOurSpawnedLlamacpp } from '../llamacpp/router';
import { chatWithAi } from '../recognition/chat';
import { recognizeBatch } from './loops';

// The real port may belong to a Corvalo that runs on this computer.
vi.mock('../llamacpp/address', async () => {
  const port = await (await import('../../../tests/stand-ins/models/ollama-script')).freePort();
  const root = `http://127.0.0.1:${port}`;
  return { LLAMACPP_PORT: port, LLAMACPP_ROOT_URL: root, resolveLlamacppChatUrl: () => `${root}/v1` };
});

let router: ReturnType<typeof installLlamacppStandIn>;

beforeEach(() => {
  openMemoryDatabase();
  router = installLlamacppStandIn({ script: { chatFault: 'die' } });
  storeSettings({ aiProvider: 'llamacpp' });
});

afterEach(async () => {
  await stopOurSpawnedLlamacpp();
  await fileLocksFree();
  await stopFileUpdates();
  closeDatabase();
  rmSync(getAppDataDir(), { recursive: true, force: true });
});

afterAll(() => shutdownExifTool());

/** From its nth start on it no longer dies. */
async function recoverAtStart(count: number, reply: string): Promise<void> {
  await expect.poll(() => router.journal('START').length).toBe(count);
  router.play({ reply });
}

test('a llama.cpp that dies over a question is started again, and asked once more', async () => {
  const [reply] = await Promise.all([chatWithAi('Hello'), recoverAtStart(2, 'Hi')]);
  expect(reply).toBe('Hi');
});

test('a photo over which it dies twice fails alone, and so does one that was deleted', async () => {
  const folder = mkdtempSync(join(homedir(), 'shoot-'));
  const files = ['a.jpg', 'b.jpg', 'deleted.jpg'].map((name) => join(folder, name));
  const picture = sharp({ create: { width: 64, height: 48, channels: 3, background: '#246' } });
  for (const file of files.slice(0, 2)) await picture.clone().toFile(file);

  const frames: BatchProgress[] = [];
  const batch = recognizeBatch(files, (frame) => frames.push(frame), new AbortController().signal);
  await Promise.all([batch, recoverAtStart(3, STOCK_REPLY)]);
  expect(frames.map(({ status, code }) => code ?? status)).toEqual([
    'processing',
    'model-crash',
    'processing',
    'completed',
    'processing',
    'file-left',
  ]);
});
