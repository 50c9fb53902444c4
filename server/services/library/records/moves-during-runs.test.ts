import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { emptyMetadata } from '../../metadata/embedded/embedded-import';
import { saveMetadataCache } from '../../metadata/metadata-index';
import { commitBatch } from '../../status-controller';
import { recordProvenUploads } from '../../status-controller/upload-records';
import { closeDatabase, getDb } from '../../storage/database';
import { noteOfFiles } from '../../storage/file-notes';
import { placeNow } from '../../storage/moved-files';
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

test('what a run noted before a move, and stores after it, reaches the file', () => {
  const [known, now] = [at('Shoot', 'a.jpg'), at('Alps', 'b.jpg')];
  noteOfFiles('getty-submit', 'before', { files: [{ file: 'a.jpg', absPath: known }] });
  updateFilePathInDb(known, at('Shoot', 'b.jpg'));
  updateFolderPathInDb(at('Shoot'), at('Alps'));
  noteOfFiles('getty-submit', 'after', { files: [{ file: 'a.jpg', absPath: known }] });
  const fileIdEntries = [{ filePath: known, fileId: '7' }];
  commitBatch({ agency: 'adobe', filePaths: [known], status: 'submitted', fileIdEntries });
  recordProvenUploads('pond5', at('Shoot'), ['a.jpg']);

  const note = { files: [{ file: 'a.jpg', absPath: now }] };
  expect(listUnfinished('getty-submit').map(({ value }) => JSON.parse(value))).toEqual([note, note]);
  const rows = (sql: string) => getDb().prepare(sql).raw().all();
  expect(rows('SELECT file_path, file_id FROM adobe_submissions')).toEqual([[now, '7']]);
  expect(rows('SELECT file_path FROM untracked_uploads')).toEqual([[now]]);
});

test('a file at the old path is itself, and moves in a circle end', () => {
  updateFilePathInDb(at('a.jpg'), at('b.jpg'));
  updateFilePathInDb(at('b.jpg'), at('a.jpg'));
  expect(placeNow(at('a.jpg'))).toBe(at('a.jpg'));
  writeFileSync(at('b.jpg'), '');
  expect(placeNow(at('b.jpg'))).toBe(at('b.jpg'));
});

/** No file is on the disk, as when the drive is away. */
test.each([
  ['a new file in a folder of the old name', '+In/a In/>Alps/ +In/a', 'In/a'],
  ['a new file of the old name', '+In/a In/a>Done/a +In/a', 'In/a'],
  ['such a file that is deleted', '+In/a In/a>Done/a +In/a -In/a', 'In/a'],
  ['such a file whose folder is renamed', '+In/a In/a>Done/a +In/a In/>Alps/', 'Alps/a'],
  ['a file whose second name another has taken', '+In/a In/a>In/b In/b>In/c +In/b', 'In/c'],
  ['a file whose new name another had left', '+In/a +In/b In/b>In/c In/a>In/b', 'In/b'],
  ['a moved file whose old path the watcher reports', '+In/a In/a>In/b -In/a', 'In/b'],
])('%s is not taken for another', (_, history, expected) => {
  for (const event of history.split(' ')) {
    const [from = '', to = ''] = event.split('>').map((name) => resolve(at(name.replace(/^[+-]/, ''))));
    if (event.startsWith('+')) saveMetadataCache(from, 1, emptyMetadata());
    else if (event.startsWith('-')) deleteFileRecordsFromDb(from);
    else if (event.endsWith('/')) updateFolderPathInDb(from, to);
    else updateFilePathInDb(from, to);
  }
  expect(placeNow(at('In/a'))).toBe(at(expected));
});
