import { readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { closeDatabase } from '../../storage/database';
import { drainFileChanges, forgetVanished, queueFileAdd, queueFileDelete } from './file-changes';

vi.mock('node:fs/promises', { spy: true });

beforeEach(() => {
  openMemoryDatabase();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
  closeDatabase();
});

test('a share that never answers holds up only for a while what happens elsewhere', async () => {
  vi.mocked(readdir).mockReturnValueOnce(new Promise(() => {}));
  queueFileDelete(join(tmpdir(), 'no-share', '1.jpg'));
  const onShare = forgetVanished();
  await vi.waitFor(() => expect(readdir).toHaveBeenCalled());
  queueFileDelete(join(tmpdir(), 'no-card', '1.jpg'));
  const elsewhere = forgetVanished();
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect(await Promise.all([onShare, elsewhere])).toEqual([0, 1]);
});

test('a look ends quietly when the program closes meanwhile', async () => {
  queueFileAdd(join(tmpdir(), 'no-card', '2.jpg'));
  const look = drainFileChanges();
  closeDatabase();
  await expect(look).resolves.toBeUndefined();
});
