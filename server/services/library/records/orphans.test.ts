/*
 * Checks the scan for rows without a file, and the purge of such rows, against an in-memory
 * database. Helpers insert the rows directly, so each test decides which of them have a file. The
 * scan looks at the disk and therefore works on a temporary folder, whereas the purge goes by the
 * stored paths alone and can be given made-up ones such as those of Windows drives. Besides the
 * returned counts, the tests compare the rows that are left.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { setDriveTables } from '../../../../tests/drive-tables';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import * as sourceProbe from '../../sources/source-probe';
import { addWorkspace, invalidateSourceRoots } from '../../sources/workspaces';
import {
  isRecordedAtDestination,
  recordDestinationUploads,
  sentUnderName,
} from '../../status-controller/upload-records';
import { closeDatabase, getDb } from '../../storage/database';
import { purgeOrphanedRecords, scanOrphansGuarded } from './orphans';
import { deleteFileRecordsFromDb } from './rekey-file';

// With `spy`, the modules keep their real behaviour, but single functions can be replaced for one
// call, as the test with the leaving drive does.
vi.mock('node:fs/promises', { spy: true });
vi.mock('../../sources/source-probe', { spy: true });

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orphans-'));
  openMemoryDatabase();
  invalidateSourceRoots();
});
afterEach(() => {
  closeDatabase();
  rmSync(folder, { recursive: true });
});

const at = (path: string) => join(folder, path);

function addFile(...paths: string[]): void {
  for (const path of paths) {
    mkdirSync(dirname(at(path)), { recursive: true });
    writeFileSync(at(path), '');
  }
}

function addMetadata(...paths: string[]): void {
  const insert = getDb().prepare('INSERT INTO image_metadata (file_path, file_mtime) VALUES (?, 1)');
  for (const path of paths) insert.run(path);
}

/**
 * A key may end in "::" and a size, for a further thumbnail of the same file.
 */
function addThumbnail(...keys: string[]): void {
  const insert = getDb().prepare(
    "INSERT INTO thumbnails (source_path, source_mtime, thumb_path) VALUES (?, 1, '')",
  );
  for (const key of keys) insert.run(key);
}

/**
 * The queue has folder and name in columns of their own, unlike the other tables, so a scan has to
 * join them to get a path.
 */
function addQueued(queuedFolder: string, name: string): void {
  getDb()
    .prepare(
      `INSERT INTO ms_submission_queue (batch_id, folder, original_name, sanitized_name, title, keywords, category)
       VALUES ('b', ?, ?, '', '', '', '')`,
    )
    .run(queuedFolder, name);
}

/**
 * Rows come sorted by the selected column, so expectations have to list them in that order and not
 * as they were inserted.
 */
const texts = (sql: string) => getDb().prepare(`${sql} ORDER BY 1`).pluck().all();
const indexed = () => texts('SELECT file_path FROM image_metadata');

describe('the scan', () => {
  it('lists files that are gone, by folder when that is gone too', async () => {
    addFile('lib/here/kept.jpg');
    // KEPT.jpg counts as present although the disk has kept.jpg. The missing folder gets a count
    // of 3, for 1.jpg, 2.jpg and the queued 3.jpg, while its tables count rows: both thumbnails
    // belong to 1.jpg.
    addMetadata(at('lib/here/KEPT.jpg'), at('lib/here/gone.jpg'), at('lib/trip/1.jpg'), at('lib/trip/2.jpg'));
    addThumbnail(at('lib/here/kept.jpg::200'), at('lib/trip/1.jpg'), at('lib/trip/1.jpg::2048'));
    // The upload of a file deleted through the program is kept at a place of its own, which is no
    // orphan and must not be listed.
    recordDestinationUploads('0123456789', at('lib/here'), ['deleted.jpg']);
    deleteFileRecordsFromDb(at('lib/here/deleted.jpg'));
    addQueued(at('lib/trip'), '3.jpg');
    expect(await scanOrphansGuarded()).toEqual({
      renameVictimsCleaned: 0,
      groups: [
        {
          prefix: at('lib/trip'),
          count: 3,
          tables: { image_metadata: 2, thumbnails: 2, ms_submission_queue: 1 },
        },
      ],
      individualFiles: [at('lib/here/gone.jpg')],
      individualCount: 1,
      individualTables: { image_metadata: 1 },
      skippedRoots: [],
    });
    // Listing deletes nothing: the metadata rows of the missing files are still there.
    expect(indexed()).toHaveLength(4);
  });

  // The columns are the files on the disk, the stored names, and those whose rows the scan should
  // delete. In the third case neither name has a file, so only the row of the unsafe name goes and
  // the safe one is left to tell of the loss.
  it.each<[string, files: string[], rows: string[], deleted: string[]]>([
    ['its safe name', ['My_Photo.jpg'], ['My Photo.JPG'], ['My Photo.JPG']],
    ['the safe name of the earlier rule', ['a_b_c.jpg'], ['a-b c.jpg'], ['a-b c.jpg']],
    ['its safe name, which is gone by now', ['x.jpg'], ['My Photo.jpg', 'My_Photo.jpg'], ['My Photo.jpg']],
    ['some other name', ['x.jpg'], ['My Photo.jpg'], []],
  ])('cleans up after a file that got %s', async (_name, files, rows, deleted) => {
    addFile(...files);
    addMetadata(...rows.map(at));
    addThumbnail(...rows.flatMap((row) => [at(row), at(`${row}::200`)]));
    for (const row of rows) addQueued(folder, row);
    const { renameVictimsCleaned, individualFiles } = await scanOrphansGuarded();
    const kept = rows.filter((row) => !deleted.includes(row));
    // Three for each name: one for metadata, one for thumbnails although two rows go, and one for
    // the single queued row.
    expect(renameVictimsCleaned).toBe(deleted.length * 3);
    expect(individualFiles).toEqual(kept.map(at));
    expect(indexed()).toEqual(kept.map(at));
    expect(texts('SELECT source_path FROM thumbnails')).toHaveLength(kept.length * 2);
    expect(texts('SELECT original_name FROM ms_submission_queue')).toEqual(kept);
  });

  it('finds files whose folders another program has renamed in nothing but their letter case', async () => {
    addFile('lib/Österreich/Wien/1.jpg');
    addMetadata(at('lib/österreich/wien/1.jpg'), at('lib/österreich/wien/2.jpg'));
    // The second file is listed singly and not as a group, which shows that its folder was found
    // under the other spelling. The Ö matters, as folding ASCII letters only would miss it.
    const individualFiles = [at('lib/österreich/wien/2.jpg')];
    expect(await scanOrphansGuarded()).toMatchObject({ groups: [], individualFiles });
  });

  it('deletes nothing of a folder that is there but cannot be listed', async () => {
    // Stands for a folder without the right to read it, which nobody can take from the superuser.
    addFile('closed');
    // In a folder that can be listed, the first name would be cleaned up because its safe form is
    // among the orphans. Here that step is skipped, so both are merely listed.
    addMetadata(at('closed/My Photo.jpg'), at('closed/My_Photo.jpg'));
    const result = await scanOrphansGuarded();
    expect(result).toMatchObject({ renameVictimsCleaned: 0, groups: [], individualCount: 2 });
    expect(indexed()).toHaveLength(2);
  });

  it('leaves alone what lies on a drive that is away, or goes away meanwhile', async () => {
    // An unsafe name and its safe form, so that under each root one row would be deleted if the
    // root were taken for present.
    const pair = (root: string) => [at(`${root}/x/My Photo.jpg`), at(`${root}/x/My_Photo.jpg`)];
    addFile('there/kept.jpg', 'leaving/kept.jpg');
    for (const root of ['away', 'leaving', 'there']) {
      addWorkspace(at(root));
      addMetadata(...pair(root));
    }
    const { checkSourcesFor } = await vi.importActual<typeof sourceProbe>('../../sources/source-probe');
    // The scan checks the workspaces twice. Renaming the folder right after the first check lets
    // it pass as present there, so only the second check, just before the deletion, can save its
    // rows.
    vi.mocked(sourceProbe.checkSourcesFor).mockImplementationOnce(async (...args) => {
      const checks = await checkSourcesFor(...args);
      renameSync(at('leaving'), at('left'));
      return checks;
    });
    expect(await scanOrphansGuarded()).toMatchObject({
      renameVictimsCleaned: 1,
      groups: [{ prefix: at('there/x'), count: 1 }],
      individualCount: 0,
      skippedRoots: [
        { root: at('away'), state: 'missing' },
        { root: at('leaving'), state: 'missing' },
      ],
    });
    // Only the unsafe name under the workspace that stayed has lost its row.
    expect(indexed()).toEqual([...pair('away'), ...pair('leaving'), pair('there')[1]]);
  });

  it.skipIf(process.platform !== 'linux')(
    'leaves alone a drive that belongs inside a workspace',
    async () => {
      addFile('lib/kept.jpg', 'lib/disk/new.jpg');
      addWorkspace(at('lib'));
      // The folder lib/disk exists and even holds a file, as a mount point can without its drive.
      // Only the drive table tells that something is to be mounted there, so these paths must be
      // neither cleaned up nor listed.
      const onDrive = ['lib/disk/My Photo.jpg', 'lib/disk/My_Photo.jpg', 'lib/disk/x/1.jpg'].map(at);
      addMetadata(...onDrive, at('lib/gone.jpg'));
      setDriveTables(`UUID=1 ${at('lib/disk')} ext4`);
      expect(await scanOrphansGuarded()).toMatchObject({
        renameVictimsCleaned: 0,
        groups: [],
        individualFiles: [at('lib/gone.jpg')],
      });
      expect(indexed()).toEqual([...onDrive, at('lib/gone.jpg')]);
    },
  );
});

describe('the purge', () => {
  // The names are chosen to be mixed up easily: "%" and "_" would be wildcards in a LIKE pattern
  // and match 50x_a too, Trip2 begins like Trip, and one path has both kinds of separator.
  const rows = [
    ...['/home/a.jpg', 'M:\\Trip/2.jpg', 'M:\\50%_a\\1.jpg', 'M:\\50x_a\\1.jpg', 'M:\\Trip2\\1.jpg'],
    ...['M:\\Trip\\1.jpg', 'Z:\\1.jpg'],
  ];

  // An empty text deletes nothing, while "/" takes everything that begins with a slash. Letter
  // case and extra separators at the end make no difference.
  it.each<[string[], string[]]>([
    [[''], []],
    [['M:\\Trip'], ['M:\\Trip/2.jpg', 'M:\\Trip\\1.jpg']],
    [['m:\\trip\\\\'], ['M:\\Trip/2.jpg', 'M:\\Trip\\1.jpg']],
    [
      ['M:\\50%_a', 'Z:\\'],
      ['M:\\50%_a\\1.jpg', 'Z:\\1.jpg'],
    ],
    [['/'], ['/home/a.jpg']],
  ])('of the folders %j deletes the rows at and below them only', (prefixes, expected) => {
    addMetadata(...rows);
    addQueued('M:\\Trip', '1.jpg');
    // The queued row lies in M:\Trip, so it goes along exactly when that folder is purged and adds
    // one to the total.
    const queued = expected.includes('M:\\Trip\\1.jpg') ? 1 : 0;
    const result = purgeOrphanedRecords(prefixes);
    expect(result.totalDeleted).toBe(expected.length + queued);
    expect(new Set(indexed())).toEqual(new Set(rows.filter((row) => !expected.includes(row))));
    expect(texts('SELECT id FROM ms_submission_queue')).toHaveLength(1 - queued);
  });

  it('of single files deletes all of their rows, in databases without the newer tables too', () => {
    // Stands for an old database: a purge must pass over a table that is not there instead of
    // failing.
    getDb().exec('DROP TABLE untracked_uploads');
    // The second name merely begins with the first, so its metadata and thumbnail have to stay.
    addMetadata('/p/A.jpg', '/p/A.jpg.jpg');
    addThumbnail('/p/A.jpg', '/p/A.jpg::2048', '/p/A.jpg.jpg::2048');
    addQueued('/p', 'a.jpg');
    addQueued('/p', 'A.jpg');
    expect(purgeOrphanedRecords([], ['/p/a.jpg'])).toEqual({
      deleted: { image_metadata: 1, thumbnails: 2, ms_submission_queue: 1 },
      totalDeleted: 4,
    });
    // The queue compares names letter by letter, so a.jpg goes and A.jpg stays, although the
    // metadata of A.jpg was found by the other spelling.
    expect(texts('SELECT original_name FROM ms_submission_queue')).toEqual(['A.jpg']);
  });

  it.each<[string, folders: string[], files: string[]]>([
    ['a folder', ['Cards'], []],
    ['the file', [], ['Cards/DCIM/1.mp4']],
  ])(
    'of %s still knows which clip lies on a server, so that the next of its name spares it',
    (_, folders, files) => {
      recordDestinationUploads('0123456789', at('Cards/DCIM'), ['1.mp4'], 7);
      expect(purgeOrphanedRecords(folders.map(at), files.map(at)).totalDeleted).toBe(1);
      // The first purge has moved the upload to the place of a deleted file. A second one of the
      // folder above passes over such places, so it counts 0 and the record survives.
      expect(purgeOrphanedRecords([at('Cards')]).totalDeleted).toBe(0);
      expect(sentUnderName('0123456789', '1.mp4')).toMatchObject([{ sentAs: '1.mp4', size: 7 }]);
      // What was sent is still found by its name, but no longer by its path, so a new clip at that
      // path does not count as uploaded.
      expect(isRecordedAtDestination('0123456789', at('Cards/DCIM'), '1.mp4')).toBe(false);
    },
  );

  it('deletes nothing when any part of it fails', () => {
    addMetadata('/p/a.jpg');
    getDb().exec(
      `CREATE TRIGGER refuse BEFORE DELETE ON thumbnails BEGIN SELECT RAISE(ABORT, 'refused'); END`,
    );
    // The trigger fires for each deleted row, so without this thumbnail nothing would fail. The
    // error has to undo the whole transaction, whichever table came first.
    addThumbnail('/p/a.jpg');
    expect(() => purgeOrphanedRecords(['/p'])).toThrow('refused');
    expect(indexed()).toEqual(['/p/a.jpg']);
  });
});
