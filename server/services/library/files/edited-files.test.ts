/*
 * Runs deletes, renames, moves and a shutdown against 200 small JPEGs whose titles are still being
 * written into them, and checks that each title ends up in the right photo. Setup saves a numbered
 * title per photo, which leaves a list of notes that shrinks as files are written. The tests read
 * that list to prove that work is still pending when they act, then wait for it to empty before
 * reading the titles back with ExifTool.
 */
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { shutdownExifTool } from '../../media/exiftool-client';
import { emptyMetadata, readTags } from '../../metadata/embedded/embedded-import';
import { saveForFiles, stopFileUpdates } from '../../metadata/embedded/file-updates';
import { writeStoredMetadata } from '../../metadata/embedded/write-back';
import { listNotes } from '../../metadata/embedded/write-notes';
import { addWorkspace, invalidateSourceRoots } from '../../sources/workspaces';
import { closeDatabase } from '../../storage/database';
import { renameFolder } from '../folders/folder-transfer';
import { deleteFiles, moveFiles, renameFiles } from './file-operations';

/* What users do to files while the texts of a large edit are still on their way into them. */

const PHOTOS = 200;
let folder: string;
const at = (number: number) => join(folder, 'shoot', `IMG_${String(number).padStart(3, '0')}.jpg`);
/** The index keeps no quotes. */
const typed = (number: number) => `The "${number}"`;
/**
 * Counts from 1, so a photo's number, its file name and its title agree: 7 is IMG_007.jpg with the
 * title The "7".
 */
const numbers = Array.from({ length: PHOTOS }, (_, index) => index + 1);

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-edited-'));
  openMemoryDatabase();
  addWorkspace(folder);
  invalidateSourceRoots();
  const photo = join(folder, 'photo.jpg');
  await sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } }).toFile(photo);
  mkdirSync(join(folder, 'shoot'));
  for (const number of numbers) copyFileSync(photo, at(number));
  saveForFiles(
    numbers.map((number) => ({
      filePath: at(number),
      mtime: 1,
      metadata: { ...emptyMetadata(), title: typed(number) },
    })),
  );
});

// Writing has to end first, since it still needs the database and the files that the next steps
// take away.
afterEach(async () => {
  await stopFileUpdates();
  closeDatabase();
  invalidateSourceRoots();
  rmSync(folder, { recursive: true, force: true });
});

afterAll(() => shutdownExifTool());

/**
 * An empty list means that no text is outstanding; titles read earlier could be missing.
 */
const allWritten = () =>
  vi.waitFor(() => expect(listNotes()).toEqual([]), { timeout: 120_000, interval: 100 });
const titlesIn = (places: string[]) =>
  Promise.all(places.map(async (path) => (await readTags(path)).iptc['Object Name']));

it('each photo has its own texts after the first was deleted and the rest renumbered at once', async () => {
  await deleteFiles([at(1)]);
  // Without more than 100 notes left, the renames would not meet unfinished writes and the test
  // would prove nothing.
  expect(listNotes().length).toBeGreaterThan(PHOTOS / 2);
  // Photo 2 takes the name freed by the deletion, 3 takes that of 2, and so on up to 200, which
  // becomes IMG_199.jpg.
  const renames = numbers
    .slice(1)
    .map((number) => ({ oldPath: at(number), newName: `IMG_${String(number - 1).padStart(3, '0')}.jpg` }));
  const { errors } = await renameFiles(renames);
  expect(errors).toEqual([]);
  await allWritten();
  // Place 1 must now hold title 2, and place 199 title 200.
  expect(await titlesIn(numbers.slice(0, -1).map(at))).toEqual(
    numbers.slice(1).map((number) => typed(number)),
  );
});

it('a photo that is sent has its texts before its turn', async () => {
  expect(await writeStoredMetadata(at(PHOTOS))).toBe('written');
  expect(await titlesIn([at(PHOTOS)])).toEqual([typed(PHOTOS)]);
  expect(listNotes().length).toBeGreaterThan(PHOTOS / 2);
});

it('the texts follow a photo and its folder, which move at once', async () => {
  expect((await moveFiles([at(PHOTOS)], folder)).errors).toEqual([]);
  expect(await renameFolder(join(folder, 'shoot'), 'moved')).toEqual({ path: join(folder, 'moved') });
  expect(listNotes().length).toBeGreaterThan(PHOTOS / 2);
  await allWritten();
  // Photo 200 left before the folder was renamed, so its "shoot" becomes ".", the workspace folder
  // itself.
  const places = numbers.map((number) => at(number).replace('shoot', number === PHOTOS ? '.' : 'moved'));
  expect(await titlesIn(places)).toEqual(numbers.map((number) => typed(number)));
});

it('closing takes the copies along that are in work', async () => {
  // At least one text has been written by then, so the stop comes in the middle of the work.
  await vi.waitFor(() => expect(listNotes().length).toBeLessThan(PHOTOS));
  await Promise.all([stopFileUpdates(), shutdownExifTool()]);
  expect(listNotes().length).toBeGreaterThan(0);
  // Exactly the 200 photos: a leftover working copy would raise the count.
  expect(readdirSync(join(folder, 'shoot'))).toHaveLength(PHOTOS);
});
