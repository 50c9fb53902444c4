import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { setFolderFlag } from '../../metadata/folder-flags';
import { addWorkspace, invalidateSourceRoots, listWorkspaces } from '../../sources/workspaces';
import { closeDatabase, getDb } from '../../storage/database';
import { moveFiles } from '../files/file-operations';
import { createFolder } from './folder-edits';
import { moveFolder, renameFolder } from './folder-transfer';

/**
 * "old" is a disk of its own in Apple's old format: it takes names in any form, and keeps the decomposed one. It
 * ignores letter case, and so finds "Trip" as "TRIP".
 */
vi.mock('node:fs/promises', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs/promises')>();
  const isOld = (path: unknown) => typeof path === 'string' && /[\\/]old[\\/]/.test(path);
  const imitated = Object.entries(fs).map(([name, call]) => {
    if (typeof call !== 'function') return [name, call];
    const onDisk = async (...args: unknown[]) => {
      if (['rename', 'link'].includes(name) && isOld(args[0]) !== isOld(args[1])) {
        throw Object.assign(new Error('EXDEV'), { code: 'EXDEV' });
      }
      return Reflect.apply(
        call,
        fs,
        args.map((arg) => (isOld(arg) ? (arg as string).normalize('NFD').replace('TRIP', 'Trip') : arg)),
      );
    };
    return [name, onDisk];
  });
  return { ...Object.fromEntries(imitated), default: Object.fromEntries(imitated) };
});

let root: string;
const at = (path: string) => join(root, path);

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'corvalo-accents-'));
  openMemoryDatabase();
  for (const disk of ['old', 'new']) {
    mkdirSync(at(disk));
    addWorkspace(at(disk));
  }
  invalidateSourceRoots();
});

afterEach(() => {
  closeDatabase();
  rmSync(root, { recursive: true, force: true });
});

function addSubmitted(path: string): string {
  mkdirSync(join(at(path), '..'), { recursive: true });
  writeFileSync(at(path), path);
  getDb().prepare("INSERT INTO adobe_submissions (file_path, file_id) VALUES (?, '1')").run(at(path));
  return at(path);
}

/** Where the library believes its submitted photos, and where the disks list them. */
function places(): [string[], string[]] {
  const known = getDb().prepare<[], string>('SELECT file_path FROM adobe_submissions').pluck().all();
  const listed = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter((path) =>
    /\.jpg$/.test(path),
  );
  return [known.sort(), listed.map(at).sort()];
}

function expectAllFound(count: number): void {
  const [known, listed] = places();
  expect(known).toEqual(listed);
  expect(known).toHaveLength(count);
}

const LISTED = 'Café'.normalize('NFD');

test('photos, workspaces, types and jobs follow a folder to the name that the disk gives it', async () => {
  addSubmitted('old/Shoot/Client/a.jpg');
  addWorkspace(at('old/Shoot/Client'));
  setFolderFlag(at('old/Shoot'), 'editorial', true);
  getDb().exec(`INSERT INTO jobs (id, intent, folder, created_at, updated_at)
    VALUES ('j', 'submit-only', '${at('old/Shoot')}', 0, 0)`);

  const path = at(`old/${LISTED}`);
  expect(await renameFolder(at('old/Shoot'), 'Café')).toEqual({ path });
  expectAllFound(1);
  expect(listWorkspaces().map((workspace) => workspace.path)).toContain(join(path, 'Client'));
  const texts = (sql: string) => getDb().prepare(sql).pluck().all();
  expect(texts('SELECT folder_path FROM folder_flags UNION ALL SELECT folder FROM jobs')).toEqual([
    path,
    path,
  ]);
});

test('so does all that is in a folder, or a single photo, that comes from another disk', async () => {
  addSubmitted('new/Été/Noël/é.jpg');
  addSubmitted('new/Été/plain.jpg');
  expect((await moveFolder(at('new/Été'), at('old'))).refusal).toBeUndefined();
  const moved = await moveFiles([addSubmitted('new/à.jpg')], at('old'));
  expect(moved).toEqual({ moved: [at(`old/${'à.jpg'.normalize('NFD')}`)], errors: [] });
  expectAllFound(3);
});

test('photos follow a folder that is asked for in another letter case than it is listed in', async () => {
  addSubmitted('old/Trip/a.jpg');
  expect(await renameFolder(at('old/TRIP'), 'Alps')).toEqual({ path: at('old/Alps') });
  expectAllFound(1);
});

test('a new folder has its type under the name that the disk gives it', async () => {
  setFolderFlag(at('old'), 'editorial', true);
  expect(await createFolder(at('old'), 'Café')).toEqual({ path: at(`old/${LISTED}`) });
  const flagged = getDb().prepare('SELECT folder_path FROM folder_flags').pluck().all();
  expect(flagged).toEqual([at('old'), at(`old/${LISTED}`)]);
});
