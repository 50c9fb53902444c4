import fs from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { createFsRecordingStore, summarizeAgencyRecordings } from './store';

let root: string;
beforeEach(async () => {
  root = await fs.mkdtemp(join(process.env.HOME!, 'recordings-'));
});

const recording = (agency: string, day: number, digit: string) => ({
  agency,
  step: 'list',
  variant: null,
  recordedAt: new Date(2026, 0, day, 23, 59, 59).toISOString(),
  shape: { hash: digit.repeat(64) },
});
const tree = async () =>
  (await fs.readdir(root, { recursive: true })).map((path) => path.replaceAll(sep, '/')).sort();

test('the oldest of all agencies makes room', async () => {
  const store = createFsRecordingStore({ root, capBytes: 10 });
  await store.write(recording('adobe', 2, 'a'), 'éé');
  await store.write(recording('getty', 1, 'b'), '1234');
  await store.write(recording('adobe', 2, 'c'), '1234');
  expect(await tree()).toEqual([
    'adobe',
    'adobe/2026-01-02',
    'adobe/2026-01-02/list-235959-aaaaaaaa.json',
    'adobe/2026-01-02/list-235959-cccccccc.json',
    'getty',
  ]);
  expect(await store.has('getty', 'list', null, 'bbbbbbbb')).toBe(false);
  expect(await createFsRecordingStore({ root }).has('adobe', 'list', null, 'aaaaaaaa00')).toBe(true);
  expect(await summarizeAgencyRecordings(root)).toEqual({ files: 2, bytes: 8 });
});

test('pruning takes what is too old or half written, and nothing that is not ours', async () => {
  const name = 'list.photo-120000-0123abcd.json';
  const stay = [`adobe/2026-01-02/${name}`, 'adobe/2025-01-01/notes.txt', `adobe/kept/${name}`, name];
  for (const file of [...stay, `adobe/2026-01-01/${name}`, `adobe/2026-01-02/${name}.tmp`]) {
    await fs.mkdir(dirname(join(root, file)), { recursive: true });
    await fs.writeFile(join(root, file), '1');
  }
  await createFsRecordingStore({ root }).prune({ maxAgeDays: 90, capBytes: 100, now: new Date(2026, 0, 92) });
  expect((await tree()).filter((path) => path.includes('.'))).toEqual(stay.sort());
  expect(await tree()).not.toContain('adobe/2026-01-01');
  expect(await summarizeAgencyRecordings(root)).toEqual({ files: 1, bytes: 1 });
});

test('a failed write leaves nothing behind', async () => {
  const store = createFsRecordingStore({
    root,
    fs: { ...fs, rename: () => Promise.reject(new Error('locked')) },
  });
  await expect(store.write(recording('adobe', 1, 'a'), '1')).rejects.toThrow('locked');
  expect(await tree()).toEqual(['adobe', 'adobe/2026-01-01']);
  expect(await store.has('adobe', 'list', null, 'aaaaaaaa')).toBe(false);
});
