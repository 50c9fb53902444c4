/*
 * Imports four names under a simulated Windows platform into a real temporary folder, and checks
 * which are skipped and which names the rest receive.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { closeDatabase } from '../../storage/database';
import { importFiles } from './file-import';
import { copyFile } from './file-transfer';

test('on Windows photos come whose names it cannot write, and those without any name are no duplicates', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  openMemoryDatabase();
  const [camera, folder] = ['camera-', 'library-'].map((name) => mkdtempSync(join(tmpdir(), name)));
  onTestFinished(() => {
    vi.restoreAllMocks();
    closeDatabase();
    for (const made of [camera, folder]) rmSync(made!, { recursive: true });
  });
  const path = join(camera!, 'photo');
  writeFileSync(path, 'photo');
  // All four share one source, which works because copying leaves it in place.
  const files = ['what?.jpg', 'what*.jpg', '?.jpg', 'aux.jpg'].map((name) => ({ name, path }));
  // Both "what" names become what.jpg, so the second is skipped and reported under its original
  // name. The last two end up as "unnamed", which is numbered instead of skipped.
  expect((await importFiles(files, folder!, 'skip', copyFile)).skipped).toEqual(['what*.jpg']);
  expect(readdirSync(folder!)).toEqual(['unnamed.jpg', 'unnamed_01.jpg', 'what.jpg']);
});
