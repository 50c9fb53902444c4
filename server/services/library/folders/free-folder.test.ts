import { createReadStream, mkdirSync, mkdtempSync, type ReadStream, rmSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { isBlocked, registerStream } from '../../../lib/stream-registry';
import { addWorkspace, invalidateSourceRoots } from '../../sources/workspaces';
import { closeDatabase, getDb } from '../../storage/database';
import { addRoot, removeRoot } from '../watch/folder-watcher';
import { watchTree } from '../watch/tree-watcher';
import { renameFolder } from './folder-transfer';

vi.mock('node:fs/promises', { spy: true });
vi.mock('../watch/folder-watcher', { spy: true });
const real = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises');

let root: string;
let preview: ReadStream;
const at = (path: string) => join(root, path);
/** What the system watches. */
const watched = new Set<string>();

beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'corvalo-free-'));
  openMemoryDatabase();
  mkdirSync(at('Shoot/Client'), { recursive: true });
  for (const path of ['.', 'Shoot/Client']) addWorkspace(at(path));
  invalidateSourceRoots();

  vi.mocked(addRoot).mockImplementation((path) => void watched.add(path));
  vi.mocked(removeRoot).mockImplementation(async (path) => void watched.delete(path));
  addRoot(at('Shoot/Client'));
  writeFileSync(at('Shoot/clip.mp4'), 'video');
  preview = createReadStream(at('Shoot/clip.mp4'));
  registerStream(at('Shoot/clip.mp4'), preview);
  await new Promise((resolve) => preview.once('open', resolve));
  // The rule of Windows: no folder moves in which anything is open.
  vi.mocked(rename).mockImplementation(async (from, to) => {
    expect([from, to].map((folder) => isBlocked(join(folder as string, 'clip.mp4')))).toEqual([true, true]);
    const isOpen = !preview.closed || [...watched].some((path) => path.startsWith(join(from as string, '/')));
    if (isOpen) throw Object.assign(new Error('EPERM'), { code: 'EPERM' });
    await real.rename(from, to);
  });
});

afterEach(() => {
  watched.clear();
  closeDatabase();
  rmSync(root, { recursive: true, force: true });
});

test('a folder is renamed while a clip in it is previewed and another workspace in it is watched', async () => {
  expect(await renameFolder(at('Shoot'), 'Alps')).toEqual({ path: at('Alps') });
  expect([...watched]).toEqual([at('Alps/Client')]);
  expect(isBlocked(at('Alps/clip.mp4'))).toBe(false);
});

test('a folder is renamed on Windows while new photos in it go to the AI', async () => {
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  onTestFinished(() => platform.mockRestore());
  mkdirSync(at('Shoot/Inbox'));
  watched.add(at('Shoot/Inbox'));
  const onEnd = () => void watched.delete(at('Shoot/Inbox'));
  await watchTree(at('Shoot/Inbox'), { onChange: () => {}, onEnd });
  expect(await renameFolder(at('Shoot'), 'Alps')).toEqual({ path: at('Alps') });
});

test('a folder that another program holds open on Windows is said to be in use', async () => {
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  onTestFinished(() => platform.mockRestore());
  const message = 'EPERM: operation not permitted, rename';
  vi.mocked(rename).mockRejectedValue(Object.assign(new Error(message), { code: 'EPERM' }));
  expect((await renameFolder(at('Shoot'), 'Alps')).refusal).toMatchObject({ code: 'folders.inUse', message });
});

test('a folder that has to go back is watched and previewed as before', async () => {
  getDb().exec(`CREATE TEMP TRIGGER full BEFORE UPDATE OF path ON workspaces
    BEGIN SELECT raise(ABORT, 'disk is full'); END`);
  expect((await renameFolder(at('Shoot'), 'Alps')).refusal?.message).toBe('disk is full');
  expect([...watched]).toEqual([at('Shoot/Client')]);
  expect(isBlocked(at('Shoot/clip.mp4'))).toBe(false);
});
