import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { addTask, getTask } from '../../status-controller/queue/processing-queue';
import { closeDatabase, getDb } from '../../storage/database';
import { deleteFiles } from '../files/file-operations';
import { drainFileChanges, queueFileDelete } from '../watch/file-changes';
import { forgetLeftover, updateFilePathInDb } from './rekey-file';
import { updateFolderPathInDb } from './rekey-folder';
import { forgetInJobs } from './rekey-jobs';

beforeEach(() => void openMemoryDatabase());
afterEach(closeDatabase);

function addRow(folder: string, failed: string | null, deferred: string | null = '[]'): void {
  const files: string[] = failed?.endsWith(']') ? JSON.parse(failed) : [];
  const reasons = JSON.stringify(Object.fromEntries(files.map((file, at) => [file, { kind: `kind ${at}` }])));
  getDb()
    .prepare(
      `INSERT INTO submission_history
         (agency, batch_type, folder, started_at, completed_at, failed_files, deferred_files, failure_reasons)
       VALUES ('adobe', 'none', ?, '', '', ?, ?, ?)`,
    )
    .run(folder, failed, deferred, reasons);
}

const rows = () =>
  getDb()
    .prepare('SELECT folder, failed_files, deferred_files, failure_reasons FROM submission_history')
    .raw()
    .all();

/** "a>b" moves a file, "a/>b" a folder, "-a" deletes a file, and to "+a" comes a new one. */
async function play(moves: string): Promise<void> {
  for (const move of moves.split(' ')) {
    const [from = '', to = ''] = move.split('>');
    if (move.startsWith('-')) await forgetInJobs([move.slice(1)]);
    else if (move.startsWith('+')) forgetLeftover(move.slice(1), false);
    else if (from.endsWith('/')) updateFolderPathInDb(from.slice(0, -1), to);
    else updateFilePathInDb(from, to);
  }
}

const PHOTO = '/p/Trip/2.jpg';

test.each([
  [
    'is renumbered with its series',
    '/p/Trip/2.jpg>/p/Trip/3.jpg /p/Trip/1.jpg>/p/Trip/2.jpg',
    '/p/Trip/3.jpg',
  ],
  [
    'changes its name with another',
    `${PHOTO}>/p/Trip/t /p/Trip/1.jpg>${PHOTO} /p/Trip/t>/p/Trip/1.jpg`,
    '/p/Trip/1.jpg',
  ],
  ['goes elsewhere', '/p/Trip/2.jpg>/q/2.jpg', '/q/2.jpg'],
  ['goes deeper', '/p/Trip/2.jpg>/p/Trip/Old/2.jpg', '/p/Trip/Old/2.jpg'],
  ['has a folder that is renamed twice', '/p/Trip/>/p/Alps /p/Alps/>/q/Rome', '/q/Rome/2.jpg', '/q/Rome'],
  ['has a folder that is replaced', '/p/Trip/>/p/Alps /p/New/>/p/Trip', '/p/Alps/2.jpg', '/p/Alps'],
  ['only shares its name with what moves', '/p/2.jpg>/p/3.jpg /p/Trip2/>/p/x', PHOTO],
  [
    'was deleted, and another takes its path',
    '+/p/Trip/2.jpg /p/Trip/2.jpg>/p/Trip/5.jpg',
    '/p/Trip/.deleted/2.jpg',
  ],
  [
    'was deleted, and another program brings one of its name',
    '-/p/Trip/2.jpg /p/Trip/2.jpg>/p/Trip/5.jpg',
    '/p/Trip/.deleted/2.jpg',
  ],
])('the history names a photo that %s', async (_, moves, place, folder = '/p/Trip') => {
  // Found by another agency's run, which named it from the folder above.
  addRow('/p', JSON.stringify(['/p/other.jpg', PHOTO]));
  addRow('/p/Trip', '["2.jpg","9.jpg"]');
  addRow('/p/Trip', null, JSON.stringify([PHOTO]));
  addRow('/p/Trip', null);
  await play(moves);
  const name =
    place.startsWith(`${folder}/`) && !place.slice(folder.length + 1).includes('/')
      ? place.slice(folder.length + 1)
      : place;
  const reasons = (...files: string[]) =>
    JSON.stringify(Object.fromEntries(files.map((file, at) => [file, { kind: `kind ${at}` }])));
  expect(rows()).toEqual([
    ['/p', JSON.stringify(['/p/other.jpg', place]), '[]', reasons('/p/other.jpg', place)],
    [folder, JSON.stringify([name, '9.jpg']), '[]', reasons(name, '9.jpg')],
    [folder, null, JSON.stringify([place]), '{}'],
    [folder, null, '[]', '{}'],
  ]);
});

test('a damaged row keeps no file from being renamed, and its folder follows', async () => {
  addRow('/p/Trip', '["/p/Trip/2.jpg');
  addRow('/p/Trip', '[null,"/p/Trip/2.jpg"]', '{"2.jpg":1}');
  await play('/p/Trip/2.jpg>/p/Trip/3.jpg /p/Trip/>/p/Alps');
  expect(rows().map((row) => (row as string[]).slice(0, 3))).toEqual([
    ['/p/Alps', '["/p/Trip/2.jpg', '[]'],
    ['/p/Alps', '["/p/Alps/3.jpg"]', '{"2.jpg":1}'],
  ]);
});

test('rows that are written between two moves are found, too', async () => {
  for (const name of ['1', '2', '3']) {
    addRow('/p', `["/p/${name}.jpg"]`);
    await play(`/p/${name}.jpg>/p/x${name}.jpg`);
  }
  await play('/p/>/q');
  expect(rows().map((row) => (row as string[]).slice(0, 2))).toEqual(
    ['1', '2', '3'].map((name) => ['/q', `["/q/x${name}.jpg"]`]),
  );
});

test('photos that are deleted, here or by another program, go out no more, but those on a stick that is away do', async () => {
  const root = mkdtempSync(join(tmpdir(), 'corvalo-history-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const at = (path: string) => join(root, path);
  const files = ['1.jpg', at('2.jpg'), at('Trip/3.jpg'), at('Stick/4.jpg')];
  writeFileSync(at('1.jpg'), '');
  writeFileSync(at('2.jpg'), '');
  addRow(root, JSON.stringify(files));
  const task = addTask({ type: 'adobe', folder: root, files });
  getDb().exec(`INSERT INTO jobs (id, intent, folder, created_at, updated_at)
    VALUES ('j', 'submit-only', '${root}', 0, 0);
    INSERT INTO job_steps (id, job_id, type, status, files, seq, created_at, updated_at)
    VALUES ('s', 'j', 'adobe', 'queued', '${JSON.stringify(files)}', 1, 0, 0)`);

  await deleteFiles([at('1.jpg')]);
  for (const path of ['Trip/3.jpg', 'Trip', 'Stick']) queueFileDelete(at(path));
  await drainFileChanges();
  const left = [at('.deleted/1.jpg'), at('2.jpg'), at('Trip/.deleted/3.jpg'), at('Stick/4.jpg')];
  const [[, failed]] = rows() as [string[]];
  const step = getDb().prepare<[], string>('SELECT files FROM job_steps').pluck().get();
  expect([JSON.parse(failed!), JSON.parse(step!), getTask(task.id)?.files]).toEqual([left, left, left]);
});
