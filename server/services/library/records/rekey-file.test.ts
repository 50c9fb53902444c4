import { existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { closeDatabase } from '../../storage/database';
import { placeOfDeleted } from '../../storage/moved-files';
import { deleteFileRecordsFromDb, updateFilePathInDb, updateFileRows } from './rekey-file';

let db: Database;

beforeEach(() => {
  db = openMemoryDatabase();
});
afterEach(closeDatabase);

/** Rows of one file in every table, told apart by `mark`. */
function addFile(path: string, mark: string, agencies = ['adobe', 'shutterstock']): void {
  db.prepare('INSERT INTO image_metadata (file_path, file_mtime, title) VALUES (?, 0, ?)').run(path, mark);
  const thumbnail = 'INSERT INTO thumbnails (source_path, source_mtime, thumb_path) VALUES (?, 0, ?)';
  db.prepare(thumbnail).run(path, '/no/such/picture.jpg');
  db.prepare(thumbnail).run(`${path}::512`, '/no/such/large.jpg');
  for (const table of ['adobe', 'shutter', 'getty']) {
    db.prepare(`INSERT INTO ${table}_submissions (file_path, file_id) VALUES (?, ?)`).run(path, mark);
  }
  for (const agency of agencies) {
    db.prepare(
      `INSERT INTO scheduled_submissions (file_path, agency, scheduled_at, created_at, updated_at)
       VALUES (?, ?, ?, '', '')`,
    ).run(path, agency, mark);
  }
  db.prepare("INSERT INTO untracked_uploads VALUES (?, 'pond5', 'run', 1, NULL, NULL)").run(path);
}

const rows = (sql: string) => db.prepare(sql).raw().all();
const paths = (table: string, column = 'file_path') =>
  rows(`SELECT ${column} FROM ${table} ORDER BY 1`).flat();
const TABLES = [
  'image_metadata',
  'adobe_submissions',
  'shutter_submissions',
  'getty_submissions',
  'untracked_uploads',
];

test.each([
  ['another folder', '/a/1.jpg', '/b/2.jpg'],
  ['another letter case', '/a/1.JPG', '/a/1.jpg'],
])('everything follows a file to %s', (_, from, to) => {
  addFile(from, 'mine');
  db.prepare(
    `INSERT INTO ms_submission_queue (batch_id, folder, original_name, sanitized_name, title, keywords, category)
     VALUES ('b', '/A', ?, 'x', '', '', '')`,
  ).run(from.slice(3));
  updateFilePathInDb(from, to);
  for (const table of TABLES) expect([table, ...paths(table)]).toEqual([table, to]);
  expect(paths('scheduled_submissions')).toEqual([to, to]);
  // A larger picture that stayed behind would be shown for the next file of that name.
  expect(paths('thumbnails', 'source_path')).toEqual([to]);
  const folder = to.slice(0, 2);
  expect(rows('SELECT folder, original_name, sanitized_name FROM ms_submission_queue')).toEqual([
    [folder, to.slice(3), to.slice(3)],
  ]);
});

test('what a deleted file has left at the new path gives way, but not what a case twin has there', () => {
  const schedules = () =>
    rows('SELECT file_path, agency, scheduled_at FROM scheduled_submissions ORDER BY agency');
  addFile('/a/1.jpg', 'moving');
  addFile('/b/1.jpg', 'left', ['adobe', 'getty']);
  updateFilePathInDb('/a/1.jpg', '/b/1.jpg');
  expect(rows('SELECT file_path, title FROM image_metadata')).toEqual([['/b/1.jpg', 'moving']]);
  expect(paths('thumbnails', 'source_path')).toEqual(['/b/1.jpg']);
  expect(schedules()).toEqual([
    ['/b/1.jpg', 'adobe', 'moving'],
    ['/b/1.jpg', 'shutterstock', 'moving'],
  ]);

  addFile('/a/1.JPG', 'next', ['adobe', 'getty']);
  updateFilePathInDb('/a/1.JPG', '/b/1.JPG', { atNew: true });
  expect(rows('SELECT file_path, title FROM image_metadata')).toEqual([['/b/1.jpg', 'moving']]);
  expect(schedules()).toEqual([
    ['/b/1.jpg', 'adobe', 'moving'],
    ['/b/1.JPG', 'getty', 'next'],
    ['/b/1.jpg', 'shutterstock', 'moving'],
  ]);
});

test('a deleted file leaves nothing but where it was sent, and takes nothing else with it', () => {
  addFile('/a/1.jpg', 'gone');
  addFile('/a/1.jpg.jpg', 'stays');
  deleteFileRecordsFromDb('/A/1.JPG');
  for (const table of TABLES) {
    const sent = table === 'untracked_uploads' ? [placeOfDeleted('/A/1.JPG', 1)] : [];
    expect(paths(table)).toEqual([...sent, '/a/1.jpg.jpg']);
  }
  expect(paths('scheduled_submissions')).toHaveLength(2);
  expect(paths('thumbnails', 'source_path')).toEqual(['/a/1.jpg.jpg', '/a/1.jpg.jpg::512']);
  deleteFileRecordsFromDb('/a/unknown.jpg');
});

test('pictures that nobody would find any more go, whatever becomes of their file', () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvalo-pictures-'));
  const picture = (key: string) => {
    const path = join(folder, key.replace(/\W/g, '-'));
    writeFileSync(path, key);
    db.prepare('INSERT INTO thumbnails (source_path, source_mtime, thumb_path) VALUES (?, 0, ?)').run(
      key,
      path,
    );
    return path;
  };
  const [small, large, seen] = ['/a/1.jpg', '/a/1.jpg::2048', '/b/1.jpg'].map(picture);
  updateFilePathInDb('/a/1.jpg', '/a/2.jpg');
  const [moved = ''] = paths('thumbnails', 'thumb_path').filter((path) => path !== seen) as string[];
  expect([small!, large!, moved].map(existsSync)).toEqual([false, false, true]);

  // Somebody has looked at the file at its next place already.
  updateFileRows('/a/2.jpg', '/b/1.jpg', { isMet: true });
  expect([moved, seen!].map(existsSync)).toEqual([false, true]);
  deleteFileRecordsFromDb('/b/1.jpg');
  expect(existsSync(seen!)).toBe(false);
});
