import { copyFileSync, mkdtempSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { type EditedRecord, photoOf } from '../../../../common/library/records';
import { setDriveTables } from '../../../../tests/drive-tables';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { withFileLock } from '../../../lib/turns/file-lock';
import { emptyMetadata } from '../../metadata/embedded/embedded-import';
import { PhotoGoneError, setShotSpeed } from '../../metadata/metadata-edits';
import { getEditableMetadata, saveMetadataCache } from '../../metadata/metadata-index';
import { addWorkspace, invalidateSourceRoots } from '../../sources/workspaces';
import { closeDatabase, getDb } from '../../storage/database';
import { moveMark } from '../../storage/moved-files';
import { updateFilePathInDb } from '../records/rekey-file';
import { deleteFiles, renameFiles } from './file-operations';
import { patchPageFiles, savePageEdit, TraitsNeededError } from './page-edits';

vi.mock('node:fs/promises', { spy: true });
vi.mock('../../metadata/embedded/exiftool-writer', () => ({ writeMetadata: async () => {} }));

let folder: string;
const at = (name: string) => join(folder, name);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-page-edits-'));
  openMemoryDatabase();
  addWorkspace(folder);
  invalidateSourceRoots();
  for (const name of ['a.jpg', 'b.jpg', 'c.jpg']) {
    writeFileSync(at(name), name);
    saveMetadataCache(at(name), 1, { ...emptyMetadata(), title: `Title of ${name}`, keywords: ['sea'] });
  }
});

afterEach(() => {
  closeDatabase();
  invalidateSourceRoots();
  rmSync(folder, { recursive: true, force: true });
});

const save = (name: string, record: EditedRecord, title = 'Typed') =>
  savePageEdit(at(name), { edit: { title }, isWhole: false, record });
const markOf = (name: string) => moveMark(at(name));
const titleOf = (name: string) => getEditableMetadata(at(name))?.title;

it('follows the photo that the page has read, whatever lies at its path by now', async () => {
  const record = { readAt: markOf('a.jpg') };
  await renameFiles([{ oldPath: at('a.jpg'), newName: 'moved.jpg' }]);
  await renameFiles([{ oldPath: at('b.jpg'), newName: 'a.jpg' }]);
  expect(await save('a.jpg', record)).toMatchObject({ title: 'Typed', movedTo: at('moved.jpg'), ...record });
  expect([titleOf('moved.jpg'), titleOf('a.jpg')]).toEqual(['Typed', 'Title of b.jpg']);
  expect(await save('a.jpg', { readAt: markOf('a.jpg') }, 'For b')).not.toHaveProperty('movedTo');
  expect(titleOf('a.jpg')).toBe('For b');
  expect(photoOf(markOf('a.jpg'))).not.toBe(photoOf(record.readAt));
  expect(photoOf(markOf('c.jpg'))).toBe(photoOf(record.readAt));
});

it('waits for a photo that is just moving', async () => {
  const record = { readAt: markOf('a.jpg') };
  const moving = withFileLock(at('a.jpg'), async () => {
    renameSync(at('a.jpg'), at('moved.jpg'));
    await sleep(50);
    updateFilePathInDb(at('a.jpg'), at('moved.jpg'));
  });
  await Promise.all([moving, save('a.jpg', record)]);
  expect(titleOf('moved.jpg')).toBe('Typed');
});

it('gives nothing to another photo that comes to the path during the save', async ({ skip }) => {
  skip(process.platform === 'win32', 'It refuses to replace a photo that is open, as it is here');
  const saving = save('a.jpg', { readAt: markOf('a.jpg') });
  // At no time is there nothing at the path, which the save would notice.
  copyFileSync(at('a.jpg'), at('moved.jpg'));
  renameSync(at('b.jpg'), at('a.jpg'));
  updateFilePathInDb(at('a.jpg'), at('moved.jpg'));
  updateFilePathInDb(at('b.jpg'), at('a.jpg'));
  await saving;
  expect([titleOf('moved.jpg'), titleOf('a.jpg')]).toEqual(['Typed', 'Title of b.jpg']);
});

it('says that a photo is gone, and never when only its drive may be', async ({ skip }) => {
  const record = { readAt: markOf('a.jpg') };
  await deleteFiles([at('a.jpg')]);
  await renameFiles([{ oldPath: at('b.jpg'), newName: 'a.jpg' }]);
  await expect(save('a.jpg', record)).rejects.toThrow(PhotoGoneError);
  expect(titleOf('a.jpg')).toBe('Title of b.jpg');

  // Deleted by another program, and nobody has noticed yet.
  rmSync(at('c.jpg'));
  await expect(save('c.jpg', { readAt: markOf('c.jpg') })).rejects.toThrow(PhotoGoneError);

  skip(process.platform !== 'linux', 'Elsewhere that folder goes with the drive');
  // The folder at which a drive was mounted is there without it.
  setDriveTables(`UUID=1 ${folder} ext4`);
  for (const name of readdirSync(folder)) rmSync(at(name));
  await expect(save('a.jpg', { readAt: markOf('a.jpg') })).rejects.not.toThrow(PhotoGoneError);
});

it('knows a photo by its texts when the moves since it was read are forgotten', async () => {
  const known = { title: 'Title of a.jpg', description: '', keywords: ['sea'], dateCreated: null };
  const record = { readAt: 'last-run:7', traits: known };
  await save('a.jpg', record);
  // The answer may have been lost with the program that gave it.
  await save('a.jpg', record);
  expect(titleOf('a.jpg')).toBe('Typed');
  await expect(save('b.jpg', record)).rejects.toThrow(PhotoGoneError);
  // Of its own texts the edit changes nothing.
  const keywords = { edit: { keywords: ['tram'] }, isWhole: false, record };
  await expect(savePageEdit(at('b.jpg'), keywords)).rejects.toThrow(PhotoGoneError);
  const later = { ...known, title: 'Typed', dateCreated: '2026-01-01' };
  await expect(save('a.jpg', { ...record, traits: later }, 'New')).rejects.toThrow(PhotoGoneError);
});

it('edits several photos together only where each is still the one that was read', async () => {
  const paths = [at('a.jpg'), at('b.jpg')];
  const traits = ['a.jpg', 'b.jpg'].map((name) => ({
    title: `Title of ${name}`,
    description: '',
    keywords: ['sea'],
    dateCreated: null,
  }));
  const patch = { country: 'Spain' };
  const before = { readAt: 'last-run:7' };
  await expect(patchPageFiles(paths, patch, before)).rejects.toThrow(TraitsNeededError);
  await renameFiles([{ oldPath: at('b.jpg'), newName: 'moved.jpg' }]);
  await renameFiles([{ oldPath: at('c.jpg'), newName: 'b.jpg' }]);
  await expect(patchPageFiles(paths, patch, before, traits)).rejects.toThrow(PhotoGoneError);
  expect(getEditableMetadata(at('a.jpg'))?.country).toBe('');
  await patchPageFiles([at('a.jpg')], patch, before, traits.slice(0, 1));
  expect(getEditableMetadata(at('a.jpg'))?.country).toBe('Spain');
});

it('follows a photo that moves while several are saved', async () => {
  const paths = [at('a.jpg'), at('b.jpg')];
  const saving = Promise.all([
    patchPageFiles(paths, { country: 'Spain' }, { readAt: markOf('a.jpg') }),
    setShotSpeed(paths, 'Slow Motion'),
  ]);
  for (const [from, to] of [
    [at('b.jpg'), at('moved.jpg')],
    [at('c.jpg'), at('b.jpg')],
  ] as const) {
    renameSync(from, to);
    updateFilePathInDb(from, to);
  }
  await saving;
  const countries = ['a.jpg', 'b.jpg', 'moved.jpg'].map((name) => getEditableMetadata(at(name))?.country);
  expect(countries).toEqual(['Spain', '', 'Spain']);
  const slow = "SELECT file_path FROM image_metadata WHERE shot_speed = 'Slow Motion' ORDER BY file_path";
  expect(getDb().prepare(slow).pluck().all()).toEqual([at('a.jpg'), at('moved.jpg')]);
});

it('tells at once that one of several is not there, though texts are on their way into the others', async () => {
  const write = () => void withFileLock(at('a.jpg'), () => sleep(15));
  write();
  const writing = setInterval(write, 10);
  onTestFinished(() => clearInterval(writing));
  const saving = patchPageFiles(
    [at('a.jpg'), at('gone.jpg')],
    { country: 'Spain' },
    { readAt: markOf('a.jpg') },
  );
  await expect(saving).rejects.toThrow('gone.jpg');
}, 10_000);
