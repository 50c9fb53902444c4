import { mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { toWritableMetadata } from '../../../../common/library/writable-metadata';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { closeDatabase } from '../../storage/database';
import { listUnfinished } from '../../storage/unfinished-work';
import { emptyMetadata, parseMetadataFromFile } from './embedded-import';
import { shutdownExifTool } from './exiftool';
import { resumeFileUpdates, saveForFiles, updateFile } from './file-updates';

let folder: string;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-updates-'));
  openMemoryDatabase();
});

afterAll(async () => {
  await shutdownExifTool();
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
});

async function picture(name: string): Promise<string> {
  const path = join(folder, name);
  await sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } }).toFile(path);
  return path;
}

const titled = (title: string) => ({ ...emptyMetadata(), title });
const titleIn = async (path: string) => (await parseMetadataFromFile(path)).title;
const waiting = () => listUnfinished('write-back').map(({ value }) => value);

it('goes on at the next start with what a killed program did not write', async () => {
  const paths = await Promise.all(['a.jpg', 'b.jpg'].map(picture));
  saveForFiles(paths.map((filePath) => ({ filePath, mtime: 1, metadata: titled('Saved') })));
  expect(waiting()).toEqual(paths);
  await resumeFileUpdates();
  expect(await Promise.all(paths.map(titleIn))).toEqual(['Saved', 'Saved']);
  expect(waiting()).toEqual([]);
});

it('keeps what could not be written for one more try, and only then gives it up', async () => {
  const path = await picture('away.jpg');
  const save = async (title: string) => {
    saveForFiles([{ filePath: path, mtime: 1, metadata: titled(title) }]);
    await updateFile(path, toWritableMetadata(titled(title)));
  };
  renameSync(path, `${path}.gone`);
  await expect(save('First')).rejects.toThrow();
  expect(waiting()).toEqual([path]);
  renameSync(`${path}.gone`, path);
  await resumeFileUpdates();
  expect([await titleIn(path), waiting()]).toEqual(['First', []]);

  rmSync(path);
  await expect(save('Second')).rejects.toThrow();
  await resumeFileUpdates();
  expect(waiting()).toEqual([]);
});

it('writes the last of several edits, and is not done before', async () => {
  const path = await picture('twice.jpg');
  const edits = ['One', 'Two', 'Three'].map((title) => {
    saveForFiles([{ filePath: path, mtime: 1, metadata: titled(title) }]);
    return updateFile(path, toWritableMetadata(titled(title)));
  });
  await edits[0];
  expect(waiting()).toEqual([path]);
  await Promise.all(edits);
  expect([await titleIn(path), waiting()]).toEqual(['Three', []]);
});
