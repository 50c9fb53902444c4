import { link, mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { copyFile, findAvailablePath, isTaken, moveFile, renameFile } from './file-transfer';

vi.mock('node:fs/promises', { spy: true });

let folder: string;
const at = (name: string) => join(folder, name);

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'corvalo-transfer-'));
});

afterEach(() => rm(folder, { recursive: true, force: true }));

/** A memory card: no file can have two names there. */
function forbidLinks(): void {
  const refusal = Object.assign(new Error('EPERM'), { code: 'EPERM' });
  vi.mocked(link).mockRejectedValueOnce(refusal).mockRejectedValueOnce(refusal);
}

test('finds the first free name', async () => {
  for (const name of ['a.b.jpg', 'a.b_01.jpg']) await writeFile(at(name), '');
  expect(await findAvailablePath(folder, 'a.b.jpg')).toBe(at('a.b_02.jpg'));
  expect(await findAvailablePath(folder, 'c.jpg')).toBe(at('c.jpg'));
});

test.each([
  ['with hard links', () => {}],
  ['without hard links', forbidLinks],
])('two moves to one name never replace each other (%s)', async (_, prepare) => {
  await Promise.all(['one', 'two'].map((name) => writeFile(at(name), name)));
  prepare();
  const moves = await Promise.allSettled(['one', 'two'].map((name) => renameFile(at(name), at('target'))));

  const lost = moves.findIndex((move) => move.status === 'rejected');
  expect(isTaken((moves[lost] as PromiseRejectedResult).reason)).toBe(true);
  const [loser, winner] = lost === 0 ? ['one', 'two'] : ['two', 'one'];
  expect(await readFile(at('target'), 'utf8')).toBe(winner);
  expect((await readdir(folder)).sort()).toEqual([loser, 'target'].sort());
});

test('a failed move leaves nothing under the new name', async () => {
  forbidLinks();
  await expect(moveFile(at('missing'), at('target'))).rejects.toThrow('ENOENT');
  expect(await readdir(folder)).toEqual([]);
});

test('a copy is never newer than its original, whatever fractions its time has', async () => {
  await writeFile(at('original'), 'x');
  for (const seconds of [1_700_000_000, 1_700_000_000.123, 1_700_000_000.9999]) {
    await utimes(at('original'), seconds, seconds);
    const copy = at(`copy ${seconds}`);
    await copyFile(at('original'), copy);
    const age = (await stat(at('original'))).mtimeMs - (await stat(copy)).mtimeMs;
    expect(age, basename(copy)).toBeGreaterThanOrEqual(0);
    expect(age).toBeLessThan(1);
  }
});
