import fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { RENAME_MAX_ATTEMPTS, renameWithRelease } from './rename-with-release';
import { isBlocked } from './stream-registry';

let folder: string;
let from: string;
let to: string;

beforeEach(async () => {
  folder = await fs.mkdtemp(join(tmpdir(), 'rename-'));
  from = join(folder, 'staged.mp4');
  to = join(folder, 'clip.mp4');
  await fs.writeFile(from, 'new');
  await fs.writeFile(to, 'old');
});

afterEach(async () => {
  vi.restoreAllMocks();
  await fs.rm(folder, { recursive: true });
});

/** Lets the first `times` renames meet a lock; the block must hold whenever one is tried. */
function lockedFor(times: number, code: string) {
  const rename = fs.rename;
  return vi.spyOn(fs, 'rename').mockImplementation(async (source, target) => {
    expect(isBlocked(to)).toBe(true);
    if (times-- > 0) throw Object.assign(new Error(`${code}: locked`), { code });
    await rename(source, target);
  });
}

it('outlasts a short lock and replaces the file', async () => {
  const rename = lockedFor(1, 'EBUSY');
  await renameWithRelease(from, to);
  expect(rename).toHaveBeenCalledTimes(2);
  expect(await fs.readFile(to, 'utf8')).toBe('new');
  expect(isBlocked(to)).toBe(false);
});

it('gives up on a lasting lock with a text of its own and leaves both files', async () => {
  const rename = lockedFor(Number.POSITIVE_INFINITY, 'EPERM');
  await expect(renameWithRelease(from, to)).rejects.toThrow(/^file_in_use$/);
  expect(rename).toHaveBeenCalledTimes(RENAME_MAX_ATTEMPTS);
  expect((await fs.readdir(folder)).sort()).toEqual(['clip.mp4', 'staged.mp4']);
  expect(isBlocked(to)).toBe(false);
});

it('hands any other failure on at once', async () => {
  const rename = lockedFor(0, '');
  await fs.rm(from);
  await expect(renameWithRelease(from, to)).rejects.toMatchObject({ code: 'ENOENT' });
  expect(rename).toHaveBeenCalledTimes(1);
  expect(isBlocked(to)).toBe(false);
});
