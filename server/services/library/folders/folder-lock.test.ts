import { appendFileSync, cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  assertFolderCopyComplete,
  countFolderFiles,
  releaseFolderMutationLock,
  tryAcquireFolderMutationLock,
} from './folder-lock';

let folder: string;
let source: string;
let copy: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-move-'));
  source = join(folder, 'source');
  copy = join(folder, 'copy');
  mkdirSync(join(source, 'deep', 'empty'), { recursive: true });
  writeFileSync(join(source, 'a.jpg'), '12345');
  writeFileSync(join(source, 'deep', 'b.jpg'), '123');
  cpSync(source, copy, { recursive: true });
});
afterEach(() => {
  rmSync(folder, { recursive: true, force: true });
});

test('one change of a folder at a time; a release too many does no harm', () => {
  expect([tryAcquireFolderMutationLock(), tryAcquireFolderMutationLock()]).toEqual([true, false]);
  releaseFolderMutationLock();
  releaseFolderMutationLock();
  expect(tryAcquireFolderMutationLock()).toBe(true);
  releaseFolderMutationLock();
});

test('accepts a whole copy, whatever links its source holds', async () => {
  symlinkSync(join(source, 'a.jpg'), join(source, 'link.jpg'));
  symlinkSync(source, join(source, 'deep', 'loop'));
  await assertFolderCopyComplete(source, copy);
  expect(await countFolderFiles(source)).toBe(2);
  expect(await countFolderFiles(join(folder, 'nowhere'))).toBe(0);
});

test('counts nothing that macOS puts beside the files of a drive', async () => {
  writeFileSync(join(copy, 'deep', '._b.jpg'), 'Finder');
  await assertFolderCopyComplete(source, copy);
  expect(await countFolderFiles(copy)).toBe(2);
});

test('refuses a copy that lacks a file or a byte, and one that cannot be read', async () => {
  appendFileSync(join(source, 'deep', 'b.jpg'), '4');
  await expect(assertFolderCopyComplete(source, copy)).rejects.toThrow(
    'copy verification failed: source has 2 file(s) / 9 byte(s), destination has 2 file(s) / 8 byte(s)',
  );
  writeFileSync(join(source, 'late.jpg'), '');
  writeFileSync(join(copy, 'a.jpg'), '123456');
  await expect(assertFolderCopyComplete(source, copy)).rejects.toThrow('source has 3 file(s) / 9 byte(s)');
  await expect(assertFolderCopyComplete(source, join(folder, 'nowhere'))).rejects.toThrow('ENOENT');
});
