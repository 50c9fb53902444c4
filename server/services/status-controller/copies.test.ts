import type { Database } from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { purgeOrphanedRecords } from '../library/records/orphans';
import { deleteFileRecordsFromDb, updateFilePathInDb } from '../library/records/rekey-file';
import { closeDatabase } from '../storage/database';
import { noteOfFiles } from '../storage/file-notes';
import { findCopies } from './copies';
import { addTask, removeTask } from './queue/processing-queue';

const NOON = 'Sun Jun 02 2024 12:03:11 GMT+0200 (Central European Summer Time)';

let db: Database;

beforeEach(() => {
  db = openMemoryDatabase();
});
afterEach(closeDatabase);

function addPhoto(path: string, takenAt: string | null = NOON): string {
  db.prepare('INSERT INTO image_metadata (file_path, file_mtime, date_created) VALUES (?, 1, ?)').run(
    path,
    takenAt,
  );
  return path;
}

function addClip(path: string, creationTime: string): string {
  addPhoto(path, null);
  db.prepare(
    "INSERT INTO thumbnails (source_path, source_mtime, thumb_path, video_creation_time) VALUES (?, 1, '', ?)",
  ).run(path, creationTime);
  return path;
}

function submit(path: string, agency = 'adobe', fileId = ''): void {
  const sql = `INSERT INTO ${agency}_submissions (file_path, status, file_id) VALUES (?, 'submitted', ?)`;
  db.prepare(sql).run(path, fileId);
}

const agenciesWithCopyOf = (path: string) => findCopies([path]).get(path);

test.each([
  ['new/DSC_4110.jpg', 'DSC_4110.jpg', true],
  ['DSC_4110-2.jpg', 'DSC_4110.jpg', true],
  ['new/dsc_4110.tif', 'DSC_4110 copy.JPG', true],
  ['DSC_4110-Edit.jpg', 'DSC_4110.jpg', true],
  ['new/20240602_120311.jpg', '20240602_120311.jpg', true],
  ['20240602_120311_copy.jpg', '20240602_120311.jpg', true],
  ['DJI_20240602120311_0001_D-2.jpg', 'DJI_20240602120311_0001_D.jpg', true],
  ['IMG_E0401.JPG', 'IMG_0401.JPG', true],
  ['20240602_120311~2.jpg', '20240602_120311.jpg', true],
  ['PXL_20240602_120311123.PORTRAIT-02.ORIGINAL.jpg', 'PXL_20240602_120311123.PORTRAIT-01.COVER.jpg', true],
  // Other photos of the same burst.
  ['DSC_4111.jpg', 'DSC_4110.jpg', false],
  ['DSC_41101.jpg', 'DSC_4110.jpg', false],
  ['DSC_4110-3.jpg', 'DSC_4110-2.jpg', false],
  ['PXL_20240602_120311123.BURST-02.jpg', 'PXL_20240602_120311123.BURST-01.COVER.jpg', false],
  ['20240602_120311(1).jpg', '20240602_120311.jpg', false],
  ['2024-06-02 12.03.11-1.jpg', '2024-06-02 12.03.11.jpg', false],
  ['240602-120311-2.jpg', '240602-120311.jpg', false],
  ['20240602-120311-Rome-3.jpg', '20240602-120311-Rome.jpg', false],
  // Marked with its folder.
  ['DSC_4110.jpg', 'DSC_4110.NEF', false],
])('%s beside %s, of one second, may be a copy: %s', (name, submitted, isCopy) => {
  const path = addPhoto(`/p/${name}`);
  submit(addPhoto(`/p/${submitted}`));
  expect(agenciesWithCopyOf(path)).toEqual(isCopy ? ['adobe'] : undefined);
});

test.each<[string, string | null, string?]>([
  ['two seconds', NOON, NOON.replace(':11', ':12')],
  ['midnight', NOON.replace('12:03:11', '00:00:00')],
  ['noon', NOON.replace('12:03:11', '12:00:00')],
  ['a mere date', '2024:06:02'],
  ['no time', null],
])('photos of %s are no copies of each other', (_, takenAt, otherTime) => {
  submit(addPhoto('/p/1.jpg', takenAt));
  expect(agenciesWithCopyOf(addPhoto('/new/1.jpg', otherTime ?? takenAt))).toBeUndefined();
});

test('a clip is known by its own time, and a time that a hundred files share tells nothing', () => {
  submit(addClip('/p/1.mp4', '2024-06-02T10:03:11.000000Z'));
  const muted = addClip('/p/mute/1.mp4', '2024-06-02T10:03:11.000Z');
  expect(agenciesWithCopyOf(muted)).toEqual(['adobe']);
  submit(addPhoto('/p/2.jpg'));
  const scan = addPhoto('/new/2.jpg');
  for (let count = 3; count < 100; count++) addPhoto(`/p/scan ${count}.jpg`);
  expect(agenciesWithCopyOf(scan)).toEqual(['adobe']);
  addPhoto('/p/scan 100.jpg');
  expect(agenciesWithCopyOf(scan)).toBeUndefined();
});

test('an agency that has rejected the other one does not count, and one that is about to get it does', () => {
  const [path, other] = ['/new/1.jpg', '/p/1.jpg'].map((photo) => addPhoto(photo)) as [string, string];
  submit(other, 'adobe', 'A1');
  submit(other, 'shutter', 'S1');
  db.exec(`
    INSERT INTO adobe_approval (file_id, status) VALUES ('A1', 'approved');
    INSERT INTO shutter_approval (file_id, status) VALUES ('S1', 'rejected');
  `);
  expect(agenciesWithCopyOf(path)).toEqual(['adobe']);
  expect(agenciesWithCopyOf(other)).toBeUndefined();

  const { id } = addTask({ type: 'shutterstock', folder: '/p', files: ['1.jpg'] });
  // Its AI work comes first.
  db.exec(`
    INSERT INTO jobs (id, intent, folder, created_at, updated_at) VALUES ('j', 'tavik-submit', '/p', 1, 1);
    INSERT INTO job_steps (id, job_id, type, status, files, seq, created_at, updated_at)
      VALUES ('s', 'j', 'getty', 'pending', '["1.jpg"]', 1, 1, 1);
  `);
  expect(agenciesWithCopyOf(path)).toEqual(['adobe', 'shutterstock', 'getty']);
  removeTask(id);
});

test.each<[string, string, string[]?]>([
  ['is a copy on an old drive', '7000 1717322592000', ['adobe']],
  ['was exported anew, and got the time of the old one', '7001 1717322590500.25'],
  ['has other texts of the same length', '7000 1717322593000'],
])('a rejected photo goes again only once it has changed: it %s', (_, state, agencies) => {
  const [rejected, pressed] = [addPhoto('/p/1.jpg'), addPhoto('/new/1.jpg')];
  submit(rejected, 'adobe', 'A1');
  db.exec("INSERT INTO adobe_approval (file_id, status) VALUES ('A1', 'rejected')");
  const note = db.prepare('UPDATE image_metadata SET date_tags_of = ? WHERE file_path = ?');
  note.run('7000 1717322590500.25', rejected);
  note.run(state, pressed);
  expect(agenciesWithCopyOf(pressed)).toEqual(agencies);
});

test('an export under the first name of a renamed photo may be a copy, and the next of its burst is none', () => {
  for (const name of ['FJ1006', 'FJ1007']) submit(addPhoto(`/p/${name}.jpg`));
  addPhoto('/p/FJ1008.jpg');
  const renames = { FJ1006: 'water', water: 'calm-water', FJ1008: 'FJ1009', FJ1007: 'FJ1008' };
  for (const [from, to] of Object.entries(renames)) updateFilePathInDb(`/p/${from}.jpg`, `/p/${to}.jpg`);
  const again = addPhoto('/p/FJ1006.jpg');
  const found = () => [...findCopies([again, '/p/FJ1009.jpg']).keys()];
  expect(found()).toEqual([again]);
  deleteFileRecordsFromDb('/p/calm-water.jpg');
  expect(found()).toEqual([again]);
});

test('what is deleted here is still at its agencies, whatever comes to its path', () => {
  const [photo, clip, replaced] = ['/p/1.jpg', '/p/1.mp4', '/p/2.mp4'] as const;
  const add = () => {
    addPhoto(photo);
    for (const path of [clip, replaced]) addClip(path, '2024-06-02T10:03:11Z');
  };
  add();
  submit(photo, 'adobe', 'A1');
  for (const path of [photo, clip, replaced]) submit(path, 'getty');
  // Another program has put a new clip there, so its time is not that of the one at the agency.
  db.prepare('UPDATE image_metadata SET may_be_new = 1 WHERE file_path = ?').run(replaced);
  for (const path of [photo, clip, replaced]) deleteFileRecordsFromDb(path);
  add();
  const again = addPhoto('/new/1-2.jpg');
  const found = () => Object.fromEntries(findCopies([photo, clip, replaced, again]));
  expect(found()).toEqual({ [photo]: ['adobe', 'getty'], [again]: ['adobe', 'getty'], [clip]: ['getty'] });
  db.exec("INSERT INTO adobe_approval (file_id, status) VALUES ('A1', 'rejected')");
  expect(found()).toEqual({ [photo]: ['getty'], [again]: ['getty'], [clip]: ['getty'] });
});

test('what has moved while nobody watched is still known when its old records have been tidied away', () => {
  submit(addPhoto('/old/1.jpg'), 'getty');
  submit(addPhoto('/other/2.jpg'), 'adobe');
  const moved = [addPhoto('/new/1.jpg'), addPhoto('/new/2.jpg')];
  const before = findCopies(moved);
  purgeOrphanedRecords(['/old'], ['/other/2.jpg']);
  expect([...before.values()]).toEqual([['getty'], ['adobe']]);
  expect(findCopies(moved)).toEqual(before);
});

test.each(['shutterstock', 'getty'] as const)(
  'what lies ready at %s may have been submitted there by hand',
  (agency) => {
    const [first, second] = [addPhoto('/p/DSC_4110.jpg'), addPhoto('/p/DSC_4110-Edit.jpg')];
    expect(agenciesWithCopyOf(second)).toBeUndefined();
    noteOfFiles(`${agency}-submit`, '1', { absPath: first });
    expect(agenciesWithCopyOf(second)).toEqual([agency]);
  },
);
