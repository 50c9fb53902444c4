import { renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { FolderStatusAnswer } from '../../common/agencies/statuses';
import type { MicrostockReport } from '../../common/reports/report';
import {
  forgetVanished,
  queueFileAdd,
  queueFileDelete,
} from '../../server/services/library/watch/file-changes';
import { FFMPEG_BIN, spawnPromise } from '../../server/services/media/ffmpeg';
import { batchGetVideoInfo } from '../../server/services/media/stored-video-info';
import { readMetadata, readMetadataToEdit } from '../../server/services/metadata/embedded/embedded-import';
import { storeReadOf } from '../../server/services/status-controller';
import { getDb } from '../../server/services/storage/database';
import { noteOfFiles } from '../../server/services/storage/file-notes';
import { setSetting } from '../../server/services/storage/settings';
import {
  at,
  get,
  library,
  makeFolder,
  post,
  read,
  refused,
  runLibraryServer,
  write,
} from './running-library';

runLibraryServer();

const ask = (path: string, query: Record<string, string> = {}) => read(get(`/api/microstock/${path}`, query));
const tell = (path: string, body: object = {}) => post(`/api/microstock/${path}`, body);

async function shown(agency: string): Promise<Record<string, string>> {
  const [, answer] = await ask(`${agency}/folder-status`, { folder: library });
  return Object.fromEntries((answer as FolderStatusAnswer).images.map(({ name, status }) => [name, status]));
}

test('statuses are set and cleared by hand, for files and for whole trees', async () => {
  makeFolder('sub');
  const notTheirs = ['._a.jpg', '.0b9ffb2c-5d53-4d52-8e0a-6a4b3f6c1d2e.jpg'];
  for (const name of ['a.jpg', 'b.PNG', 'c.mp4', 'd.webp', 'sub/e.tif', ...notTheirs]) write(at(name));
  for (const agency of ['adobe', 'getty']) {
    expect(await tell(`${agency}/set-status`, { files: [at('a.jpg')], status: 'failed' })).toEqual([
      200,
      { succeeded: 1 },
    ]);
  }
  expect(await shown('adobe')).toEqual({ 'a.jpg': 'uploaded', 'b.PNG': 'new' });
  expect(await shown('getty')).toEqual({ 'a.jpg': 'new', 'b.PNG': 'new' });

  expect(await tell('shutterstock/batch-set-submitted', { folder: library })).toEqual([
    200,
    { succeeded: 4, failed: 0 },
  ]);
  await tell('shutterstock/set-status', { files: [at('b.PNG')], status: 'clear' });
  expect(await ask('shutterstock/folder-status', { folder: library })).toMatchObject([
    200,
    { counts: { new: 1, uploaded: 0, submitted: 1, stamped: 0 }, total: 2 },
  ]);
  expect(await tell('shutterstock/batch-clear', { folder: library })).toEqual([
    200,
    { succeeded: 3, failed: 0 },
  ]);
});

test('a mark by hand leaves the day on which a file was submitted, and is it only for what a run has sent', async () => {
  const files = ['a.jpg', 'b.jpg', 'c.jpg'].map((name) => write(at(name)));
  const insert = getDb().prepare(
    'INSERT INTO adobe_submissions (file_path, status, submitted_at) VALUES (?, ?, ?)',
  );
  insert.run(files[0], 'completed', '2024');
  insert.run(files[1], 'uploaded', null);
  const years = () => {
    const stored = storeReadOf('adobe').getStatusForFiles(files);
    return files.map((file) => stored.get(file)?.submittedAt?.slice(0, 4));
  };
  const marks = [
    ['set-status', { files, status: 'submitted' }, { succeeded: 2 }],
    ['batch-set-submitted', { folder: library }, { succeeded: 0, failed: 0 }],
  ] as const;
  for (const [route, body, answer] of marks) {
    expect(await tell(`adobe/${route}`, body)).toEqual([200, answer]);
    expect(years()).toEqual(['2024', `${new Date().getUTCFullYear()}`, undefined]);
  }
});

test('a clip that is marked with its folder is known by its time, though nobody has seen it yet', async () => {
  const clip = at('seen-by-nobody.mp4');
  await spawnPromise(FFMPEG_BIN, ['-f', 'lavfi', '-i', 'color=s=64x36:d=1', clip]);
  await tell('adobe/batch-set-submitted', { folder: library });
  await vi.waitFor(() => expect(batchGetVideoInfo([clip]).get(clip)?.duration).toBe(1));
});

test('a mark by hand leaves the others of a file that another program has just moved', async () => {
  const [clip, moved] = [write(at('clip.mp4')), join(makeFolder('Done'), 'clip.mp4')];
  await readMetadata(clip);
  await tell('adobe/set-status', { files: [clip], status: 'submitted' });
  renameSync(clip, moved);
  queueFileDelete(clip);
  queueFileAdd(moved);
  const { number } = await readMetadataToEdit(moved);
  const body = { files: [moved], numbers: { [moved]: number }, status: 'submitted' };
  expect(await tell('getty/set-status', body)).toEqual([200, { succeeded: 1 }]);
  await forgetVanished();
  expect(storeReadOf('adobe').getStatusForFiles([moved]).get(moved)?.status).toBe('submitted');
});

test('wrong requests are refused in plain words', async () => {
  const file = write(at('a.jpg'));
  const answers = await Promise.all([
    tell('pond5/set-status'),
    tell('adobe/set-status', { files: [], status: 'clear' }),
    tell('adobe/set-status', { files: [file, 1], status: 'submitted' }),
    tell('adobe/set-status', { files: [file], status: 'stamped' }),
    tell('adobe/batch-set-submitted', { folder: file }),
    tell('adobe/batch-clear'),
    ask('adobe/folder-status'),
    ask('adobe/folder-status', { folder: file }),
    tell('queue/delete-batch', { batchIds: [] }),
  ]);
  expect(answers).toEqual(
    [
      [400, 'Invalid agency: pond5'],
      [400, "Missing or empty 'files' array."],
      [400, "Missing or empty 'files' array."],
      [400, "Invalid status: stamped. Use 'submitted', 'uploaded', or 'clear'."],
      [400, "Missing or invalid 'folder'."],
      [400, "Missing or invalid 'folder'."],
      [400, "Missing 'folder' query parameter."],
      [404, 'Folder not found.'],
      [400, 'batchIds must be a non-empty array'],
    ].map(([status, error]) => [status, { error }]),
  );
  expect(await shown('adobe')).toEqual({ 'a.jpg': 'new' });
});

test('batches left by earlier versions are listed and removed', async () => {
  const insert = getDb().prepare(
    `INSERT INTO ms_submission_queue (batch_id, folder, original_name, sanitized_name, title, keywords, category, created_at)
     VALUES (?, '/p', 'a.jpg', 'a.jpg', '', ?, '', ?)`,
  );
  insert.run('older', 'sea', '2020');
  insert.run('newer', '["sea"]', '2021');
  expect(await ask('queue')).toMatchObject([
    200,
    { total: 2, rows: [{ batch_id: 'newer', keywords: ['sea'] }, { keywords: [] }] },
  ]);
  expect(await tell('queue/delete-batch', { batchIds: ['older', 'none'] })).toEqual([200, { deleted: 1 }]);
  expect(await tell('queue/clear')).toEqual([200, { deleted: 1 }]);
});

test('the quota is that of videos unless photos are asked for, and an old portfolio takes nothing of it', async () => {
  // Uploaded with Auto Submit off, and submitted there by its user.
  noteOfFiles('shutterstock-submit', at('a.jpg'), { absPath: at('a.jpg') });
  const files = ['a.jpg', 'old.jpg', 'older.jpg'].map((name) => write(at(name)));
  await tell('shutterstock/set-status', { files: files.slice(0, 2), status: 'completed' });
  await tell('shutterstock/batch-set-submitted', { folder: library });
  expect(await ask('shutter-quota', { mediaType: 'PHOTO' })).toMatchObject([
    200,
    {
      mediaType: 'photo',
      used: 1,
      remaining: 499,
      nextCapacityAt: expect.stringMatching(/:00\.000Z$/),
      nextCapacitySlots: 1,
    },
  ]);
  expect(await ask('shutter-quota', { mediaType: 'image' })).toEqual([
    200,
    { mediaType: 'video', used: 0, cap: 100, remaining: 100, nextCapacityAt: null, nextCapacitySlots: null },
  ]);
  setSetting('shutterstockQuotaTimeZone', 'Nowhere/Land');
  expect(await ask('shutter-quota')).toEqual([500, { error: expect.stringContaining('Nowhere/Land') }]);
});

test('the report is rebuilt until that has worked once, and then only when asked', async () => {
  const submit = (id: string) =>
    getDb().exec(`INSERT INTO getty_submissions (file_path, status, file_id, submitted_at)
      VALUES ('/${id}.jpg', 'submitted', '${id}', '2026-03-01 12:00:00')`);
  const counted = (submitted: number) => [
    200,
    { daily: [{ agency: 'getty', mediaType: 'photo', submitted }] },
  ];
  submit('one');
  getDb().exec(
    "CREATE TRIGGER full BEFORE INSERT ON ms_report_daily BEGIN SELECT raise(ABORT, 'disk full'); END",
  );
  expect(await ask('report')).toEqual(refused(500, 'REPORT_FAILED', 'Failed to build microstock report'));
  getDb().exec('DROP TRIGGER full');
  expect(await ask('report')).toMatchObject(counted(1));
  submit('two');
  expect(await ask('report', { rebuild: 'TRUE' })).toMatchObject(counted(1));
  expect(await ask('report', { rebuild: 'true' })).toMatchObject(counted(2));
});

test('the report counts no file any longer whose mark is cleared or that is deleted', async () => {
  const names = ['kept', 'cleared', 'cleared-tree/a', 'deleted', 'purged', 'vanished'].map(
    (name) => `${name}.jpg`,
  );
  makeFolder('cleared-tree');
  for (const name of names) {
    getDb()
      .prepare(
        `INSERT INTO adobe_submissions (file_path, status, file_id, submitted_at)
         VALUES (?, 'submitted', ?, '2026-03-01 12:00:00')`,
      )
      .run(write(at(name)), name);
  }
  const submitted = async () => {
    const [, { daily }] = (await ask('report')) as [number, MicrostockReport];
    return daily.find(({ agency }) => agency === 'adobe')?.submitted;
  };
  await ask('report', { rebuild: 'true' });
  expect(await submitted()).toBe(6);
  await tell('adobe/set-status', { files: [at('cleared.jpg')], status: 'clear' });
  expect(await submitted()).toBe(5);
  await tell('adobe/batch-clear', { folder: at('cleared-tree') });
  expect(await submitted()).toBe(4);
  await post('/api/files/delete', { files: [at('deleted.jpg')] });
  expect(await submitted()).toBe(3);
  await post('/api/db/orphan-purge', { individualFiles: [at('purged.jpg')] });
  expect(await submitted()).toBe(2);
  rmSync(at('vanished.jpg'));
  queueFileDelete(at('vanished.jpg'));
  await forgetVanished();
  // The watcher of the server may have taken it first.
  await expect.poll(submitted).toBe(1);
});
