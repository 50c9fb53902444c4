/*
 * Runs the copy and both removals on real folders under the temp directory. One `copied` record
 * links the steps: copyTree fills it, and removeOriginals or removeCopy then deletes only what it
 * lists. Each test gets a new source tree and an empty record.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, sep } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type CopiedTree, copyTree, removeCopy, removeOriginals } from './tree-copy';

let folder: string;
let from: string;
let to: string;
let copied: CopiedTree;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-tree-'));
  [from, to] = [join(folder, 'from'), join(folder, 'to')];
  for (const day of ['day 1', 'day 2']) {
    mkdirSync(join(from, day), { recursive: true });
    writeFileSync(join(from, day, 'a.jpg'), day);
  }
  copied = { folders: [], files: [] };
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

const filesIn = (path: string) =>
  existsSync(path)
    ? readdirSync(path, { recursive: true, encoding: 'utf8' })
        .map((name) => name.replaceAll(sep, '/'))
        .sort()
    : [];

test('removes the originals, but nothing that came or changed meanwhile', async () => {
  await copyTree(from, to, copied);
  writeFileSync(join(from, 'day 1', 'from phone.jpg'), '');
  const edited = join(from, 'day 2', 'a.jpg');
  // Five bytes, like the old content "day 2", so the sizes agree and only the modification time
  // set below shows that the file was edited.
  writeFileSync(edited, 'as it');
  utimesSync(edited, 1e9, 1e9);
  await removeOriginals(copied);
  expect(filesIn(from)).toEqual(['day 1', 'day 1/from phone.jpg', 'day 2', 'day 2/a.jpg']);
  expect(filesIn(to)).toEqual(['day 1', 'day 1/a.jpg', 'day 2', 'day 2/a.jpg']);

  rmSync(join(from, 'day 1', 'from phone.jpg'));
  rmSync(edited);
  // The same record can be used again: files already gone give ENOENT, which is passed over, and
  // the emptied folders now go, inner ones first.
  await removeOriginals(copied);
  expect(existsSync(from)).toBe(false);
});

test('leaves it to a Mac to bring along what it notes beside the files', async () => {
  rmSync(join(from, 'day 2'), { recursive: true });
  for (const name of ['._day 1', 'day 1/._a.jpg', 'day 1/._gone.jpg'])
    writeFileSync(join(from, name), 'Finder');
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  await copyTree(from, to, copied);
  expect(filesIn(to)).toEqual(['day 1', 'day 1/._gone.jpg', 'day 1/a.jpg']);
  // The system does not remove what is a plain file to it.
  await removeOriginals(copied);
  // Not before removeOriginals is done: it reads the platform too, and `._` files left behind
  // would keep their folders from being removed.
  platform.mockRestore();
  expect(existsSync(from)).toBe(false);
});

test('takes a copy back that broke off, but nothing that others put there', async () => {
  // A phone creates the folder before the copy comes to it.
  const copying = copyTree(from, to, copied);
  while (!existsSync(to)) await new Promise((resolve) => setImmediate(resolve));
  mkdirSync(join(to, 'day 2'), { recursive: true });
  writeFileSync(join(to, 'day 2', 'a.jpg'), 'from phone');
  await expect(copying).rejects.toThrow('EEXIST');
  await removeCopy(copied);
  // The copy's mkdir failed on "day 2" before noting it, so the record lacks that folder, and `to`
  // stays because it is not empty.
  expect(filesIn(to)).toEqual(['day 2', 'day 2/a.jpg']);
  expect(filesIn(from)).toHaveLength(4);
});
