import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { closeDatabase } from '../../storage/database';
import { getSetting, setSetting } from '../../storage/settings';
import { countFolderPathRows, updateFolderPathInDb } from './rekey-folder';

let db: Database;

beforeEach(() => {
  db = openMemoryDatabase();
});
afterEach(closeDatabase);

const addMetadata = (path: string, title = '') =>
  db.prepare('INSERT INTO image_metadata (file_path, file_mtime, title) VALUES (?, 0, ?)').run(path, title);
const addUpload = (path: string, agency: string, time = 1) =>
  db.prepare("INSERT INTO untracked_uploads VALUES (?, ?, 'run', ?, NULL, NULL)").run(path, agency, time);
const addFlags = (folder: string) =>
  db.prepare('INSERT INTO folder_flags (folder_path, editorial) VALUES (?, 1)').run(folder);
const addQueued = (folder: string, name: string) =>
  db
    .prepare(
      `INSERT INTO ms_submission_queue (batch_id, folder, original_name, sanitized_name, title, keywords, category)
       VALUES ('b', ?, ?, ?, '', '', '')`,
    )
    .run(folder, name, name);
const column = (sql: string) => db.prepare(sql).pluck().all();
const metadata = () =>
  db.prepare('SELECT file_path, title FROM image_metadata ORDER BY file_path').raw().all();

test('every table follows, with the folder itself and nothing beside it', () => {
  for (const path of ['/p/My_Trip/a.jpg', '/p/my_trip/deep/b.jpg', '/p/MyXTrip/c.jpg', '/p/My_Trip2/d.jpg']) {
    addMetadata(path);
  }
  db.prepare('INSERT INTO thumbnails (source_path, source_mtime, thumb_path) VALUES (?, 0, ?)').run(
    '/p/My_Trip/a.jpg::512',
    'x.jpg',
  );
  for (const table of ['adobe', 'shutter', 'getty']) {
    db.prepare(`INSERT INTO ${table}_submissions (file_path) VALUES ('/p/My_Trip/a.jpg')`).run();
  }
  db.prepare(
    "INSERT INTO scheduled_submissions VALUES ('/p/My_Trip/a.jpg','adobe','','pending',NULL,'','',NULL,0)",
  ).run();
  addUpload('/p/My_Trip/a.jpg', 'pond5');
  for (const folder of ['/p/My_Trip', '/p/My_Trip/deep', '/p']) addFlags(folder);
  addQueued('/p/My_Trip', 'a.jpg');

  const before = countFolderPathRows('/p/My_Trip');
  expect(before).toEqual({
    total: 11,
    perTable: {
      image_metadata: 2,
      thumbnails: 1,
      adobe_submissions: 1,
      shutter_submissions: 1,
      getty_submissions: 1,
      scheduled_submissions: 1,
      untracked_uploads: 1,
      folder_flags: 2,
      ms_submission_queue: 1,
    },
  });
  const counts = updateFolderPathInDb('/p/My_Trip', '/q/日本', { expect: before });
  expect([counts.repointedTotal, counts.discardedTotal]).toEqual([11, 0]);
  expect(column('SELECT file_path FROM image_metadata ORDER BY file_path')).toEqual([
    '/p/My_Trip2/d.jpg',
    '/p/MyXTrip/c.jpg',
    '/q/日本/a.jpg',
    '/q/日本/deep/b.jpg',
  ]);
  expect(column('SELECT source_path FROM thumbnails')).toEqual(['/q/日本/a.jpg::512']);
  expect(column('SELECT folder_path FROM folder_flags ORDER BY 1')).toEqual([
    '/p',
    '/q/日本',
    '/q/日本/deep',
  ]);
  expect(column('SELECT folder FROM ms_submission_queue')).toEqual(['/q/日本']);
  expect(countFolderPathRows('/p/My_Trip').total).toBe(0);
  // And on, past characters that take more than one unit.
  updateFolderPathInDb('/q/日本', '/q/😀');
  expect(column("SELECT file_path FROM untracked_uploads WHERE agency = 'pond5'")).toEqual(['/q/😀/a.jpg']);
});

test('leftovers at the destination give way, and what no file comes to stays', () => {
  addMetadata('/a/1.jpg', 'moving');
  addMetadata('/b/1.jpg', 'leftover');
  addMetadata('/b/2.jpg', 'apart');
  addUpload('/a/1.jpg', 'pond5', 10);
  addUpload('/a/1.jpg', 'ftp:abcdefghi1', 10);
  addUpload('/b/1.jpg', 'pond5', 20);
  addUpload('/b/1.jpg', 'dreamstime', 20);
  addFlags('/a');
  addFlags('/b');
  addQueued('/b', '1.jpg');
  for (const path of ['/b/1.jpg::512', '/b/2.jpg::512']) {
    db.prepare("INSERT INTO thumbnails (source_path, source_mtime, thumb_path) VALUES (?, 0, '')").run(path);
  }
  const { perTable } = updateFolderPathInDb('/a', '/b');
  expect(metadata()).toEqual([
    ['/b/1.jpg', 'moving'],
    ['/b/2.jpg', 'apart'],
  ]);
  expect(db.prepare('SELECT agency, uploaded_at FROM untracked_uploads ORDER BY 1').raw().all()).toEqual([
    ['ftp:abcdefghi1', 10],
    ['pond5', 10],
  ]);
  expect(column('SELECT source_path FROM thumbnails')).toEqual(['/b/2.jpg::512']);
  expect(perTable).toMatchObject({
    image_metadata: { repointed: 1, discarded: 1 },
    untracked_uploads: { repointed: 2, discarded: 2 },
    folder_flags: { repointed: 1, discarded: 1 },
    ms_submission_queue: { repointed: 0, discarded: 0 },
  });
});

test('a folder and its case twin keep what is their own', () => {
  addMetadata('/p/Trip/a.jpg', 'Trip');
  addMetadata('/p/trip/b.jpg', 'trip');
  addFlags('/p/trip');
  const before = countFolderPathRows('/p/Trip', true);
  updateFolderPathInDb('/p/Trip', '/q/Trip', { expect: before, caseTwins: { atOld: true } });
  expect(metadata()).toEqual([
    ['/p/trip/b.jpg', 'trip'],
    ['/q/Trip/a.jpg', 'Trip'],
  ]);
  expect(column('SELECT folder_path FROM folder_flags')).toEqual(['/p/trip']);

  addMetadata('/q/Trip/b.jpg', 'Trip');
  const counted = countFolderPathRows('/q/Trip');
  updateFolderPathInDb('/q/Trip', '/p/Trip', { expect: counted, caseTwins: { atNew: true } });
  expect(metadata()).toEqual([
    ['/p/Trip/a.jpg', 'Trip'],
    ['/p/trip/b.jpg', 'trip'],
  ]);
});

test.each([
  ['only the letter case changes', '/P/trip', '/P/Trip', '/P/trip/a.jpg', '/P/Trip/a.jpg'],
  ['the names are those of Windows', 'D:\\Pics', 'E:/New', 'D:\\Pics\\a.jpg', 'E:/New\\a.jpg'],
  ['a drive becomes a folder', 'E:\\', 'D:\\Old', 'E:\\x\\a.jpg', 'D:\\Old\\x\\a.jpg'],
  ['a folder becomes a drive', 'D:\\Old', 'E:\\', 'D:\\Old\\x\\a.jpg', 'E:\\x\\a.jpg'],
  ['the path ends with a separator', '/p/', '/', '/p/a.jpg', '/a.jpg'],
  ['nothing changes', '/p', '/p', '/p/a.jpg', '/p/a.jpg'],
])('rows arrive when %s', (_, from, to, before, after) => {
  addMetadata(before, 'mine');
  expect(updateFolderPathInDb(from, to).discardedTotal).toBe(0);
  expect(metadata()).toEqual([[after, 'mine']]);
});

test('a row that was counted and not found undoes everything', () => {
  addMetadata('/a/1.jpg');
  addMetadata('/a/2.jpg');
  addFlags('/a');
  const counted = countFolderPathRows('/a');
  db.prepare("DELETE FROM image_metadata WHERE file_path = '/a/2.jpg'").run();
  addUpload('/a/new.jpg', 'pond5');
  expect(() => updateFolderPathInDb('/a', '/b', { expect: counted })).toThrow(
    'updateFolderPathInDb: image_metadata repointed 1 row(s) but 2 were counted under the source prefix ' +
      'before the move — rolling back',
  );
  expect([
    ...column('SELECT file_path FROM image_metadata'),
    ...column('SELECT folder_path FROM folder_flags'),
  ]).toEqual(['/a/1.jpg', '/a']);
  addMetadata('/a/2.jpg');
  expect(updateFolderPathInDb('/a', '/b', { expect: counted }).repointedTotal).toBe(4);
});

test('jobs that still wait find their files at the new place', () => {
  const addJob = (id: string, folder: string, status: string, files: string[]) => {
    db.prepare(
      "INSERT INTO jobs (id, intent, folder, created_at, updated_at) VALUES (?, 'ai-only', ?, 0, 0)",
    ).run(id, folder);
    db.prepare(
      `INSERT INTO job_steps (id, job_id, type, status, files, seq, created_at, updated_at)
       VALUES (?, ?, 'ai', ?, ?, 1, 0, 0)`,
    ).run(id, id, status, JSON.stringify(files));
  };
  addJob('inside', '/p/Trip', 'queued', ['a.jpg', '/p/trip/b.jpg', '/p/Trip2/c.jpg']);
  addJob('above', '/p', 'running', ['Trip/a.jpg', 'd.jpg']);
  addJob('over', '/p/Trip/deep', 'done', ['/p/Trip/deep/a.jpg']);
  updateFolderPathInDb('/p/Trip', '/q/Trip');
  const rows = db
    .prepare<[], string[]>('SELECT job_id, folder, files FROM job_steps JOIN jobs ON jobs.id = job_id')
    .raw()
    .all();
  expect(rows.map(([id, folder, files]) => [id, folder, JSON.parse(files!)])).toEqual([
    ['inside', join('/q/Trip'), ['a.jpg', join('/q/Trip/b.jpg'), '/p/Trip2/c.jpg']],
    ['above', '/p', [join('/q/Trip/a.jpg'), 'd.jpg']],
    ['over', join('/q/Trip/deep'), ['/p/Trip/deep/a.jpg']],
  ]);
});

test('the marks for automatic submission follow their folders', () => {
  const on = { adobe: { enabled: true, intervalMin: 30 } };
  const off = { adobe: { enabled: false, intervalMin: 30 } };
  const [trip, rome] = [join('/p/Trip'), join('/p/Rome')];
  const marks = { [trip]: on, [join(trip, 'Raw')]: off, '/p/Trip2': on, [rome]: off };
  setSetting('autoSubmitConfig', JSON.stringify(marks));
  updateFolderPathInDb(trip, rome);
  expect(JSON.parse(getSetting('autoSubmitConfig') ?? '')).toEqual({
    [rome]: on,
    [join(rome, 'Raw')]: off,
    '/p/Trip2': on,
  });
});
