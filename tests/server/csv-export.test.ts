/*
 * Checks both ways to export metadata over HTTP: CSV files for the agencies, written into the
 * folder of the photos, and one general CSV handed out as a download. The tests put files into
 * library folders and titles or rows into the database, call a route, and compare its answer with
 * what lies on disk or in the body. Refusals are compared by status and by code or sentence.
 */
import { existsSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parse } from 'csv-parse/sync';
import { expect, it } from 'vitest';
import { getDb } from '../../server/services/storage/database';
import {
  at,
  get,
  library,
  makeFolder,
  post,
  read,
  refused,
  rememberTitle,
  runLibraryServer,
  write,
} from './running-library';

runLibraryServer();

const exportCsvs = (body: object) => post('/api/metadata/export-agency-csvs', body);
const download = (query: Record<string, string>) => get('/api/metadata/export-csv', query);

it('writes the CSV files of a selection beside it, in place of the last ones', async () => {
  const folder = makeFolder('Été');
  const [photo, clip] = [write(join(folder, 'a.jpg')), write(join(folder, 'b.mp4'))];
  rememberTitle(photo, 'Café, 東京');
  // The folder name goes into the file name with each accented letter as an underscore: Été gives
  // _t_, then _adobe.csv follows.
  const adobe = join(folder, '_t__adobe.csv');

  // Without a list of agencies the export covers all of them, which makes eleven files.
  const [status, all] = await exportCsvs({ folder, files: [photo, clip] });
  expect([status, all]).toMatchObject([200, { written: { length: 11 } }]);
  // A file from elsewhere in the library is skipped with a reason, and the rest is still exported.
  expect(await exportCsvs({ folder, files: [photo, at('c.jpg')], agencies: ['adobe'] })).toEqual([
    200,
    { written: [adobe], skipped: [{ path: at('c.jpg'), reason: 'outside folder' }], warnings: [] },
  ]);
  // Only a.jpg is left, as the second export replaced the file instead of adding to it. The comma
  // in the title must survive the quoting.
  expect(parse(readFileSync(adobe), { bom: true }).slice(1)).toEqual([['a.jpg', 'Café, 東京', '', '8', '']]);
});

it('says why it did not export', async () => {
  const folder = makeFolder('shoot');
  const files = [join(folder, 'a.jpg')];
  expect(await exportCsvs({ files })).toEqual(refused(400, 'MISSING_FOLDER'));
  expect(await exportCsvs({ folder, files: [] })).toEqual(refused(400, 'EMPTY_SELECTION'));
  expect(await exportCsvs({ folder: tmpdir(), files })).toEqual(refused(400, 'OUTSIDE_WORKSPACE'));
  expect(await exportCsvs({ folder, files, agencies: 'adobe' })).toEqual(refused(400, 'INVALID_AGENCIES'));
  // None of the refusals above may leave a CSV behind.
  expect(existsSync(join(folder, 'shoot_adobe.csv'))).toBe(false);
  expect(await exportCsvs({ folder: at('renamed'), files })).toEqual(
    refused(500, 'EXPORT_FAILED', 'Folder not found'),
  );

  // A folder in the place of the Shutterstock CSV makes writing that file fail.
  makeFolder('shoot', 'shoot_shutter.csv');
  expect(await exportCsvs({ folder, files })).toEqual(
    refused(500, 'EXPORT_FAILED', expect.stringContaining('shoot_shutter.csv')),
  );
  // The export is not all or nothing: what was written before the failure stays.
  expect(existsSync(join(folder, 'shoot_adobe.csv'))).toBe(true);
});

it('hands out the metadata of a folder, or of some files, as one download', async () => {
  const folder = makeFolder('my shoot');
  const [known, unknown] = [write(join(folder, 'a.jpg')), write(join(folder, 'b.PNG'))];
  // Neither may appear in the folder's download: one is a video, the other has a name that begins
  // with a dot.
  for (const name of ['clip.mp4', '._a.jpg']) write(join(folder, name));
  // Stored under the path in capitals, yet expected in the row of a.jpg, so the lookup must ignore
  // case.
  getDb()
    .prepare(
      `INSERT INTO image_metadata (file_path, file_mtime, title, description, keywords, creator, editorial)
       VALUES (?, 1, 'Sky, "blue"', 'Above', '["sky","blue"]', 'Jane', 1)`,
    )
    .run(known.toUpperCase());
  getDb().prepare("INSERT INTO shutter_submissions (file_path, file_id) VALUES (?, '77')").run(known);

  const answer = await download({ folder });
  expect(answer.headers.get('Content-Type')).toBe('text/csv; charset=utf-8');
  expect(answer.headers.get('Content-Disposition')).toBe('attachment; filename="my_shoot_metadata.csv"');
  // Taken as bytes because text() would drop the byte order mark that the file has to begin with.
  expect(
    Buffer.from(await answer.arrayBuffer())
      .toString()
      .split('\n'),
  ).toEqual([
    '\uFEFFfilename,title,description,keywords,category,country,copyright,creator,editorial,ai_generated,illustration,adobe_stock_id,shutterstock_stock_id,metadata_complete',
    'a.jpg,"Sky, ""blue""",Above,sky; blue,,,,Jane,yes,no,no,,77,yes',
    'b.PNG,,,,,,,,no,no,no,,,no',
  ]);

  // Spaces and empty entries in the list are ignored, and the rows keep the order asked for, b.PNG
  // before a.jpg.
  const some = await download({ files: ` ${unknown},, ${known}` });
  expect(some.headers.get('Content-Disposition')).toContain('"export_metadata.csv"');
  expect(parse(await some.text()).map(([name]) => name)).toEqual(['filename', 'b.PNG', 'a.jpg']);
});

it('says why there is no download', async () => {
  const refusals: [Record<string, string>, number, string][] = [
    [{}, 400, "Missing 'folder' or 'files'"],
    [{ folder: tmpdir() }, 400, 'not within a registered workspace'],
    [{ folder: library }, 400, 'No image files found'],
    [{ folder: at('gone') }, 500, 'ENOENT'],
  ];
  for (const [query, status, sentence] of refusals) {
    expect(await read(download(query))).toEqual([status, { error: expect.stringContaining(sentence) }]);
  }
});
