/*
 * Checks which watch marks survive a prune, by storing a `watchFolders` setting, running
 * pruneDeadWatchFolders and comparing both its result and the stored text. The setup gives three
 * workspaces: `lib` is on disk with a folder in it, `unplugged` has no folder at all, and
 * `unmounted` is there but empty, which counts as away.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setDriveTables } from '../../../../tests/drive-tables';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { addWorkspace } from '../../sources/workspaces';
import { closeDatabase } from '../../storage/database';
import { getSetting, setSetting } from '../../storage/settings';
import { pruneDeadWatchFolders } from './watch-folder-prune';

vi.mock('node:fs/promises', { spy: true });

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-prune-'));
  openMemoryDatabase();
  mkdirSync(join(folder, 'lib', 'alive'), { recursive: true });
  addWorkspace(join(folder, 'lib'));
  addWorkspace(join(folder, 'unplugged'));
  // Where a drive was mounted, its folder stays.
  mkdirSync(join(folder, 'unmounted'));
  addWorkspace(join(folder, 'unmounted'));
});
afterEach(() => {
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
});

test('drops the marks of deleted and foreign folders, never those of a drive that is away', async () => {
  const at = (...parts: string[]) => join(folder, ...parts);
  const away = [at('unplugged', 'x'), `!${at('unplugged', 'x', 'y')}`, at('unmounted', 'x')];
  const alive = [at('lib'), `!${at('lib', 'alive')}`, ...away];
  const dead = [at('lib', 'deleted'), `!${at('lib', 'deleted')}`, at('outside')];
  mkdirSync(at('outside'));
  // The 7 is no mark, so it appears in neither list, and it drops out of the setting when the kept
  // marks are written back.
  setSetting('watchFolders', JSON.stringify([dead[0], 7, ...alive, dead[1], dead[2]]));
  expect(await pruneDeadWatchFolders()).toEqual({ pruned: dead, kept: alive });
  expect(getSetting('watchFolders')).toBe(JSON.stringify(alive));

  // With nothing to prune nothing is saved, so even the stray 7 stays in the stored text.
  const withNumber = JSON.stringify([...alive, 7]);
  setSetting('watchFolders', withNumber);
  expect(await pruneDeadWatchFolders()).toEqual({ pruned: [], kept: alive });
  expect(getSetting('watchFolders')).toBe(withNumber);
});

test.skipIf(process.platform !== 'linux')('a drive may also belong inside a workspace', async () => {
  const mark = join(folder, 'lib', 'alive', 'shoot');
  setSetting('watchFolders', JSON.stringify([mark]));
  // `shoot` is never created, so its mark would go like that of `lib/deleted` above; listing the
  // empty `alive` as a mount point makes it count as away instead.
  setDriveTables(`UUID=1 ${join(folder, 'lib', 'alive')} ext4`);
  expect(await pruneDeadWatchFolders()).toEqual({ pruned: [], kept: [mark] });
});

// None of these yields a mark, so the prune returns before it looks at workspaces or writes
// anything.
test.each(['', '[]', 'no JSON', '42', '{"a":1}', 'null'])('leaves the value %j alone', async (value) => {
  setSetting('watchFolders', value);
  expect(await pruneDeadWatchFolders()).toEqual({ pruned: [], kept: [] });
  expect(getSetting('watchFolders')).toBe(value);
});
