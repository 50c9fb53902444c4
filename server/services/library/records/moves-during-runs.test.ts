/*
 * Plays arrivals, deletions and moves against an in-memory database and checks where a path that
 * was noted earlier leads afterwards. A short text of events becomes calls of the record
 * functions, while `followingMoves` keeps a named run open around them. `placeNow` then tells
 * where the file is that the run meant by a path, which need not be the one that has this path
 * now. Stored notes, submissions and uploads are held to the same rule.
 */
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { emptyMetadata } from '../../metadata/embedded/embedded-import';
import { numbersAt, saveMetadataCache } from '../../metadata/metadata-index';
import { commitBatch } from '../../status-controller';
import { recordProvenUploads } from '../../status-controller/upload-records';
import { closeDatabase, getDb } from '../../storage/database';
import { listFileNotes, noteOfFiles } from '../../storage/file-notes';
import { followingMoves, placeNow, placeOfDeleted, placeOfLastToLeave } from '../../storage/moved-files';
import { listUnfinished } from '../../storage/unfinished-work';
import { deleteFileRecordsFromDb, updateFilePathInDb } from './rekey-file';
import { updateFolderPathInDb } from './rekey-folder';

let root: string;
const at = (...names: string[]) => join(root, ...names);

beforeEach(() => {
  root = mkdtempSync(join(homedir(), 'moves-'));
  openMemoryDatabase();
});
afterEach(closeDatabase);

/** "+a" comes, "-a" is deleted, "a>b" moves. No file is on the disk, as when the drive is away. */
function play(history: string): void {
  // The trim matters when a history ends in a blank, as "+In/a " does with nothing before the run:
  // an empty event would count as a move of the root.
  for (const event of history.trim().split(' ')) {
    // `resolve` drops a trailing slash, so "In/>Alps/" gives both folders without one. Whether a
    // folder moves is therefore read from the end of the event itself.
    const [from = '', to = ''] = event.split('>').map((name) => resolve(at(name.replace(/^[+-]/, ''))));
    if (event.startsWith('+')) saveMetadataCache(from, 1, emptyMetadata());
    else if (event.startsWith('-')) deleteFileRecordsFromDb(from);
    else if (event.endsWith('/')) updateFolderPathInDb(from, to);
    else updateFilePathInDb(from, to);
  }
}

test('what a run noted before a move, and stores after it, reaches the file and not its successor', () =>
  followingMoves('adobe', () =>
    followingMoves('pond5', async () => {
      // The file goes from Shoot/a.jpg by Shoot/b.jpg to Alps/b.jpg, and then another one comes to
      // Shoot/a.jpg. From there on the known path exists again but means the wrong file.
      const [known, now] = [at('Shoot', 'a.jpg'), at('Alps', 'b.jpg')];
      const noted = { files: [{ file: 'a.jpg', absPath: known }] };
      noteOfFiles('adobe-submit', 'before', noted, 'adobe');
      play('Shoot/a.jpg>Shoot/b.jpg Shoot/>Alps/ +Shoot/a.jpg');
      noteOfFiles('adobe-submit', 'after', noted, 'adobe');
      const fileIdEntries = [{ filePath: known, fileId: '7' }];
      commitBatch({ agency: 'adobe', filePaths: [known], status: 'submitted', fileIdEntries });
      recordProvenUploads('pond5', at('Shoot'), ['a.jpg']);

      const note = { files: [{ file: 'a.jpg', absPath: now }] };
      // Both notes name the new place: the first was stored before the move and had to be changed
      // by it, the second came with the old path and had to be translated.
      expect(listUnfinished('adobe-submit').map(({ value }) => JSON.parse(value))).toEqual([note, note]);
      const rows = (sql: string) => getDb().prepare(sql).raw().all();
      expect(rows('SELECT file_path, file_id FROM adobe_submissions')).toEqual([[now, '7']]);
      expect(rows('SELECT file_path FROM untracked_uploads')).toEqual([[now]]);
    }),
  ));

test('what was noted of a deleted file does not reach the next one of its path', () => {
  const notes = () => listFileNotes('getty-submit').map(({ note }) => note);
  // The path of the second file begins with that of the first, so a comparison of beginnings
  // instead of whole paths would show here.
  const [gone, stays] = [{ absPath: at('a') }, { absPath: at('ab') }];
  play('+a');
  // Has to be read while the record exists; the place of a deleted file is made from its path and
  // this number.
  const [number] = numbersAt([at('a')]);
  noteOfFiles('getty-submit', '7', { files: [gone, stays] });
  play('-b');
  expect(notes()).toEqual([{ files: [gone, stays] }]);
  play('-a +a');
  expect(notes()).toEqual([{ files: [{ absPath: placeOfDeleted(at('a'), number) }, stays] }]);
});

test('what was noted of a deleted file waits at a place of its own when another folder takes that of its own', () => {
  play('+Old/a +New/a');
  const files = [at('New/a'), at('Old/a')].map((absPath) => ({ absPath }));
  const [number] = numbersAt([at('New/a')]);
  noteOfFiles('getty-submit', '7', { files });
  // Both files are called "a", so the note on New/a must be moved out of the way before the one on
  // Old/a takes over that path. Otherwise both entries would end up at New/a.
  updateFolderPathInDb(at('Old'), at('New'), { replaced: ['a', 'A'] });
  const places = [placeOfDeleted(at('New/a'), number), at('New/a')].map((absPath) => ({ absPath }));
  expect(listFileNotes('getty-submit')).toEqual([{ id: '7', note: { files: places } }]);
});

// The columns are the events before the run, those during it, and the place expected for In/a; a
// leading "-" there stands for the place of a deleted file. Moves count in their order: when names
// shift, In/b has gone to In/c before In/a becomes In/b, so the answer is In/b and not In/c.
test.each([
  ['it goes in a circle', '', 'In/a>In/b In/b>In/a', 'In/a'],
  ['names are swapped', '', 'In/a>In/t In/b>In/a In/t>In/b', 'In/b'],
  ['names shift', '', 'In/b>In/c In/a>In/b In/z>In/a', 'In/b'],
  ['its second name is taken, too', '', 'In/a>In/b In/b>In/c +In/b', 'In/c'],
  ['its folder is renamed and made anew', '', 'In/>Alps/ +In/a', 'Alps/a'],
  ['its folder is renamed, and its successor leaves', '', 'In/>Alps/ +In/a In/a>Done/a', 'Alps/a'],
  ['its folder is renamed after it has left', '', 'In/a>Done/a +In/a In/>Alps/', 'Done/a'],
  ['its successor is deleted', '', 'In/a>Done/a +In/a -In/a', 'Done/a'],
  ['the watcher reports its old path', '', 'In/a>In/b -In/a', 'In/b'],
  ['it is deleted and another takes its name', '', '-In/a In/b>In/a', '-In/a'],
  ['it is deleted, and its folder renamed', '', '-In/a In/>Alps/', '-In/a'],
  ['another had left its path before the run', 'In/a>Done/a +In/a', 'In/x>In/y', 'In/a'],
  ['its folder has the name of a renamed one', 'In/>Alps/ +In/a', 'In/a>In/b', 'In/b'],
])('a run finds its file when %s', async (_, before, during, expected) => {
  play(`+In/a ${before}`);
  // Taken after the earlier events and before the run, so it belongs to the file that the run
  // means by In/a.
  const [number] = numbersAt([at('In/a')]);
  await followingMoves('run', async () => {
    play(during);
    const place = expected.startsWith('-') ? placeOfDeleted(at(expected.slice(1)), number) : at(expected);
    expect(placeNow('run', at('In/a'))).toBe(place);
  });
});

test('two runs mean two files by one path', () =>
  followingMoves('early', () => {
    play('a>b +a');
    return followingMoves('late', async () => {
      play('a>c');
      // The early run began with the first file, which is at b; the late one began when the second
      // had come, which is at c. No run is called "none", so its path stays as given.
      expect(['early', 'late', 'none'].map((run) => placeNow(run, at('a')))).toEqual(
        ['b', 'c', 'a'].map((name) => at(name)),
      );
    });
  }));

test('old moves are forgotten, but not while a run needs them', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  // A changed clock runs no code by itself, so a move of something unrelated follows each day.
  const aDayPasses = () => {
    vi.setSystemTime(Date.now() + 86_400_000);
    play('x>y');
  };
  await followingMoves('run', async () => {
    play('a>b');
    aDayPasses();
    expect(placeNow('run', at('a'))).toBe(at('b'));
  });
  // The end of the run alone drops nothing: the move is still known here and is gone only after
  // the next day's move.
  expect(placeOfLastToLeave(at('a'))).toBe(at('b'));
  aDayPasses();
  expect(placeOfLastToLeave(at('a'))).toBeUndefined();
});
