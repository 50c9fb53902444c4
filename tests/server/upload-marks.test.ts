import { beforeEach, expect, it } from 'vitest';
import { recordProvenUploads } from '../../server/services/status-controller/upload-records';
import { getDb } from '../../server/services/storage/database';
import { withStandIns } from '../with-stand-ins';
import { at, library, makeFolder, post, runLibraryServer, write } from './running-library';

runLibraryServer();
beforeEach(() => void getDb().exec('DELETE FROM untracked_uploads'));

const ask = (route: 'files' | 'folder', body: object) =>
  post(`/api/untracked-uploads/${route}`, { agency: 'pond5', action: 'mark', ...body });
const records = () =>
  getDb().prepare('SELECT agency, file_path, source FROM untracked_uploads ORDER BY 1, 2').raw().all();
const many = (length: number) => Array.from({ length }, (_, number) => `/gone/${number}.jpg`);

it('marks each file once, keeps an earlier record, and clears one target only', async () => {
  const destination = `ftp:${(await withStandIns('sftp')).destinationIds.sftp}`;
  recordProvenUploads('pond5', library, ['a.jpg']);
  const files = [at('a.jpg'), `${library}//sub/../B.jpg`, at('b.jpg')];

  expect(await ask('files', { files })).toEqual([200, { succeeded: 2 }]);
  expect(records()).toEqual([
    ['pond5', at('a.jpg'), 'run'],
    ['pond5', at('B.jpg'), 'manual'],
  ]);
  await ask('files', { agency: destination, files: [at('a.jpg')] });
  expect(await ask('files', { action: 'clear', files: [...files, at('c.jpg')] })).toEqual([
    200,
    { succeeded: 3 },
  ]);
  expect(records()).toEqual([[destination, at('a.jpg'), 'manual']]);
});

it('marks the media of a folder at any depth', async () => {
  makeFolder('deep');
  for (const name of ['a.jpg', 'deep/b.mp4', '._a.jpg', 'notes.txt']) write(at(name));
  expect(await ask('folder', { folder: at('missing') })).toEqual([200, { succeeded: 0 }]);
  expect(await ask('folder', { folder: library })).toEqual([200, { succeeded: 2 }]);
  expect(records()).toHaveLength(2);
});

it('refuses a request whole', async () => {
  const cases: ['files' | 'folder', object, string][] = [
    ['files', { agency: 'adobe' }, 'Invalid agency'],
    ['folder', { agency: 'ftp:0123456789' }, 'Invalid agency'],
    ['files', { action: 'toggle' }, 'Invalid action'],
    ['files', { files: [at('a.jpg'), 'b.jpg'] }, 'at most 50000 absolute paths'],
    ['files', { files: many(50_001) }, 'at most 50000 absolute paths'],
    ['folder', { folder: 'shoots' }, 'must be an absolute path'],
  ];
  for (const [route, body, text] of cases) {
    expect(await ask(route, body)).toEqual([400, { error: expect.stringContaining(text) }]);
  }
  expect(records()).toEqual([]);
  expect(await ask('files', { files: many(50_000) })).toEqual([200, { succeeded: 50_000 }]);
});

it('changes nothing when the database refuses one record', async () => {
  getDb().exec(`CREATE TEMP TRIGGER full BEFORE INSERT ON untracked_uploads WHEN new.file_path LIKE '%1.jpg'
    BEGIN SELECT raise(ABORT, 'disk is full'); END`);
  const answer = await ask('files', { files: many(2) });
  getDb().exec('DROP TRIGGER full');
  expect(answer).toEqual([500, { error: 'Could not update the uploaded record.' }]);
  expect(records()).toEqual([]);
});
