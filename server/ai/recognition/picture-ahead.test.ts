/*
 * Checks when a picture prepared ahead is used and when it is made anew. Before each test both
 * files are rewritten and one is prepared at 256, so the tests start from the same state.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { prepareImageForAi } from './media';
import { prepareAhead, takePicture } from './picture-ahead';

// The text returned names the content and the size, which shows what was read and when.
vi.mock('./media', () => ({
  prepareImageForAi: vi.fn(async (path: string, side: number) => `${readFileSync(path)} at ${side}`),
}));

const folder = mkdtempSync(join(homedir(), 'ahead-'));
const [next, other] = [join(folder, 'next.jpg'), join(folder, 'other.jpg')];

beforeEach(async () => {
  vi.mocked(prepareImageForAi).mockClear();
  writeFileSync(next, 'next');
  writeFileSync(other, 'other');
  prepareAhead(next, 256);
  // The version is noted before this call, so a later change to the file is sure to differ from
  // it.
  await vi.waitUntil(() => vi.mocked(prepareImageForAi).mock.calls.length > 0);
});

it('gives what was prepared only for that photo in that size', async () => {
  expect(await takePicture(other, 256)).toBe('other at 256');
  expect(await takePicture(next, 768)).toBe('next at 768');
  expect(await takePicture(next, 256)).toBe('next at 256');
  // One call was made ahead and two for the misses; the last request used the prepared picture,
  // which the misses had left in place.
  expect(prepareImageForAi).toHaveBeenCalledTimes(3);
});

it('looks anew at a photo that has changed since', async () => {
  // The size grows from 4 to 9 bytes, so the version differs even within one tick of the clock.
  writeFileSync(next, 'retouched');
  expect(await takePicture(next, 256)).toBe('retouched at 256');
});

it('tells of a missing photo only when its turn has come', async () => {
  const missing = join(folder, 'missing.jpg');
  prepareAhead(missing, 256);
  await expect(takePicture(missing, 256)).rejects.toThrow('ENOENT');
});
