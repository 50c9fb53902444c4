import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AdvancedSearchListRequest } from '../../../common/library/search';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase, getDb } from '../storage/database';
import { searchEnrich, searchList } from './advanced-search';

const ANY: AdvancedSearchListRequest = {
  query: '',
  includeSubfolders: true,
  agency: null,
  status: null,
  scheduled: null,
  metaStatus: null,
  mediaType: null,
  searchIn: [],
  caseSensitive: false,
  regex: false,
  exactMatch: false,
  wholeWord: false,
  includeSortKeys: false,
  includeMetadataStatus: false,
  includeSubmitEligibility: false,
};

/** Path, title, keywords, description. */
const FILES: [string, string, string[], string?][] = [
  ['/lib/a/dog.jpg', 'A big dog', ['dog', 'big pet'], 'A dog and its friends'],
  ['/lib/a/cat.jpg', 'Dogs, cats & birds', ['hotdog', 'a\\b']],
  ['/lib/a/sub/bird.mp4', 'Bird at dawn', ['bird']],
  ['/lib/a_b/IMGX1.wmv', 'sunset', ['beach']],
  ['/lib/aXb/IMG_1.cr2', 'Ärchiv der Stadt', []],
  [
    '/lib/typed/late.jpg',
    '100% Горы',
    ['[x]', "e-bike's", 'istanbul'],
    'The bike’s close\u2011up, cafe\u0301 한강',
  ],
  ['/lib/typed/._late.jpg', 'dog', ['dog']],
  ['/lib/typed/.0b9ffb2c-5d53-4d52-8e0a-6a4b3f6c1d2e.jpg', 'dog', ['dog']],
  ['E:\\Win\\Trip\\fox.jpg', 'fox', ['fox']],
];

beforeAll(() => {
  const db = openMemoryDatabase();
  FILES.forEach(([path, title, keywords, description = ''], index) => {
    db.prepare(
      'INSERT INTO image_metadata (file_path, file_mtime, title, keywords, description) VALUES (?, ?, ?, ?, ?)',
    ).run(path, index + 0.5, title, JSON.stringify(keywords), description);
  });
  const submit = (table: string, path: string, status: string, id: string | null) =>
    db.prepare(`INSERT INTO ${table} (file_path, status, file_id) VALUES (?, ?, ?)`).run(path, status, id);
  submit('adobe_submissions', '/LIB/a/dog.jpg', 'submitted', 'Id77');
  submit('adobe_submissions', '/lib/a/cat.jpg', 'uploaded', null);
  submit('shutter_submissions', '/lib/a/cat.jpg', 'completed', '88');
  submit('getty_submissions', '/lib/a/sub/bird.mp4', 'stamped', ' \t ');
  db.exec(`INSERT INTO adobe_approval (file_id, status) VALUES ('Id77', 'approved'), ('88', 'rejected')`);
  db.exec(`INSERT INTO scheduled_submissions (file_path, agency, scheduled_at, status, created_at, updated_at)
    VALUES ('/lib/a/dog.jpg', 'getty', '', 'error', '', ''), ('/lib/a/cat.jpg', 'adobe', '', 'pending', '', '')`);
});

afterAll(closeDatabase);

async function find(request: Partial<AdvancedSearchListRequest>): Promise<string> {
  const { paths } = await searchList({ ...ANY, ...request });
  return paths.map((path) => path.replace(/^.*[\\/]|\.\w+$/g, '')).join(' ');
}

test.each<[string, Partial<AdvancedSearchListRequest>, string]>([
  ['dog&friends|dawn', {}, 'dog bird'],
  ['cats \\& birds', {}, 'cat'],
  ['big dog', { searchIn: ['title'] }, 'dog'],
  ['dog', { searchIn: ['keywords'] }, 'dog cat'],
  ['dog', { searchIn: ['keywords'], exactMatch: true }, 'dog'],
  ['big', { searchIn: ['keywords'], wholeWord: true }, ''],
  ['a\\b', { searchIn: ['keywords'], exactMatch: true }, 'cat'],
  ['dogs', { searchIn: ['title'], wholeWord: true }, ''],
  ['DOG', { searchIn: ['title'], wholeWord: true }, 'dog'],
  ['SUNSET', { searchIn: ['title'], exactMatch: true }, 'IMGX1'],
  ['big', { searchIn: ['title'], exactMatch: true }, ''],
  ['s*t', { searchIn: ['title'] }, 'IMGX1'],
  ['unse?', { searchIn: ['title'] }, ''],
  ['IMG_1', {}, 'IMGX1 IMG_1'],
  ['Img_1', { caseSensitive: true }, ''],
  ['IMG_1', { caseSensitive: true }, 'IMGX1 IMG_1'],
  ['Ärchiv', {}, 'IMG_1'],
  ['äRCHIV', {}, 'IMG_1'],
  ['äRCHIV', { caseSensitive: true }, ''],
  ['ärchiv', { wholeWord: true }, 'IMG_1'],
  ['100% гОРЫ', { exactMatch: true }, 'late'],
  ['10% Горы', { exactMatch: true }, ''],
  ['[x]', { caseSensitive: true }, 'late'],
  ["bike's close-up & CAFÉ", {}, 'late'],
  ['E\u2010bike’s', { wholeWord: true }, 'late'],
  ['the-bike', {}, ''],
  ['한강'.normalize('NFD'), {}, 'late'],
  ['İstanbul', { exactMatch: true }, 'late'],
  ['Id77', { exactMatch: true }, 'dog'],
  ['id77', {}, ''],
  ['Id77', { searchIn: ['title'] }, ''],
])('finds %j with %j: %s', async (query, options, names) => {
  expect(await find({ query, ...options })).toBe(names);
});

test.each<[string, Partial<AdvancedSearchListRequest>, string]>([
  ['d.g', {}, 'dog cat'],
  ['dog|dawn', {}, 'dog cat bird'],
  ['^/lib/a/ & \\bbig\\b', {}, 'dog'],
  ['^dog$', { searchIn: ['keywords'] }, ''],
  ['SUN', { caseSensitive: true }, ''],
  ['(a+)+$', { searchIn: ['title'], mediaType: 'video' }, ''],
  ['a(', { mediaType: 'photo' }, ''],
])('finds the pattern %j with %j: %s', async (query, options, names) => {
  expect(await find({ query, regex: true, ...options })).toBe(names);
});

test.each<[Partial<AdvancedSearchListRequest>, string]>([
  [{}, ''],
  [{ query: 'd' }, ''],
  [{ query: 'd', mediaType: 'video' }, 'bird IMGX1'],
  [{ mediaType: 'photo' }, 'dog cat IMG_1 late fox'],
  [{ folder: '/LIB/a' }, 'cat dog bird'],
  [{ folder: '/lib/a/', includeSubfolders: false }, 'cat dog'],
  [{ folder: '/lib/a_b' }, 'IMGX1'],
  [{ folder: 'E:\\' }, 'fox'],
  [{ folder: 'E:/Win', includeSubfolders: false }, ''],
  [{ folder: '/', query: 'dog' }, 'cat dog'],
  [{ folderPaths: ['/lib/a_b', '/lib/a/sub', '/lib/a'], folder: '/nowhere' }, 'IMGX1 bird cat dog'],
  [{ folderPaths: [], mediaType: 'photo' }, ''],
  [{ agency: 'adobe' }, 'dog cat'],
  [{ agency: 'getty', status: 'none', folder: '/lib/a' }, 'cat dog'],
  [{ status: 'none', folder: '/lib/a' }, ''],
  [{ status: 'submitted' }, 'dog cat bird'],
  [{ status: 'submitted', agency: 'adobe' }, 'dog'],
  [{ status: 'submittedNoId' }, 'bird'],
  [{ status: 'approved' }, 'dog'],
  [{ status: 'rejected' }, ''],
  [{ scheduled: 'scheduled', agency: 'adobe' }, 'cat'],
  [{ scheduled: 'scheduled', agency: 'getty' }, ''],
  [{ scheduled: 'unscheduled', folder: '/lib/a' }, 'dog bird'],
  [{ metaStatus: 'incomplete' }, 'IMG_1'],
  [{ metaStatus: 'ready', query: 'fox' }, 'fox'],
])('filters by %j: %s', async (request, names) => {
  const inOrder = (text: string) => text.split(' ').sort();
  expect(inOrder(await find(request))).toEqual(inOrder(names));
});

test('tells of every file found what was asked for, and groups their folders', async () => {
  getDb().exec(`INSERT INTO workspaces (path, name) VALUES ('/lib/typed', 'typed'), ('/lib/a', 'a');
    INSERT INTO folder_flags (folder_path, editorial) VALUES ('/LIB/a', 1);
    INSERT INTO folder_flags (folder_path, commercial) VALUES ('/lib/typed', 1)`);
  const all = { includeSortKeys: true, includeMetadataStatus: true, includeSubmitEligibility: true };
  const answer = await searchList({ ...ANY, ...all, mediaType: 'photo', folder: '/lib' });
  const at = answer.paths.indexOf('/lib/a/dog.jpg');
  expect(answer.folderGroups).toEqual([
    { folder: '/lib/aXb', count: 1, contentType: 'default' },
    { folder: '/lib/typed', count: 1, contentType: 'commercial' },
    { folder: '/lib/a', count: 2, contentType: 'editorial' },
  ]);
  expect(answer.total).toBe(4);
  expect([answer.sortKeys?.[at], answer.metadataComplete?.[at]]).toEqual([0.5, false]);
  const lists = Object.entries(answer.submitEligibility!);
  expect(lists.map(([, list]) => list.length)).toEqual(Array(15).fill(4));
  expect(Object.fromEntries(lists.map(([name, list]) => [name, list[at]]))).toMatchObject({
    adobeStatus: 3,
    gettyStatus: 0,
    adobeApproval: 'approved',
    editorial: true,
    mediaType: 'photo',
    scheduled: { getty: { status: 'error' } },
    ftpUploads: null,
  });
  expect(await searchList({ ...ANY, ...all, query: 'nowhere' })).toEqual({
    paths: [],
    folderGroups: [],
    total: 0,
  });
});

test('gives records from the database alone, also for files that it does not know', async ({ skip }) => {
  skip(process.platform === 'win32', 'There the index spells such paths with backslashes');
  const paths = ['/lib/typed/gone.CR2', '/lib/a/dog.jpg', '/lib/typed/gone.CR2'];
  const { enriched, errors } = await searchEnrich(paths);
  expect(errors).toEqual([0, 2].map((index) => ({ path: paths[index], code: 'missing' })));
  expect(enriched.map((file) => file.path)).toEqual(paths);
  expect(enriched[0]).toMatchObject({
    name: 'gone.CR2',
    folderPath: '/lib/typed',
    size: 0,
    modifiedTime: 0,
    mediaType: 'raw',
    metadataComplete: null,
    title: '',
    keywordCount: 0,
    captureDate: null,
    editorial: false,
    folderForcedFlags: { editorial: true, aiGenerated: true },
    adobeId: null,
    msStatus: 0,
  });
  expect(enriched[1]).toMatchObject({
    modifiedTime: 0.5,
    keywords: ['dog', 'big pet'],
    editorial: true,
    adobeId: 'Id77',
    adobeApproval: 'approved',
  });
  expect(await searchEnrich([])).toEqual({ enriched: [] });

  // Without it the editor would show a video from a search as "Real Time", whatever was chosen.
  getDb().exec(`UPDATE image_metadata SET shot_speed = 'Time Lapse' WHERE file_path LIKE '%/bird.mp4'`);
  const [bird] = (await searchEnrich(['/lib/a/sub/bird.mp4'])).enriched;
  expect(bird?.shotSpeed).toBe('Time Lapse');
});

test('takes pasted text of any length', async () => {
  const names = Array.from({ length: 3000 }, (_, index) => `nothing ${index}`);
  expect(await find({ query: [...names, 'fox'].join('|') })).toBe('fox');
  expect(await find({ query: 'x'.repeat(60_000) })).toBe('');
  expect(await find({ query: 'é'.repeat(9000) })).toBe('');
});

test('searches a library that takes many portions', async () => {
  getDb().exec(`WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 30000)
    INSERT INTO image_metadata (rowid, file_path, file_mtime, title)
      SELECT 1000 + i + i / 10000 * 1000000000000, '/many/' || i || '.jpg', 0, 'row ' || i FROM n;
    DELETE FROM image_metadata WHERE file_path > '/many/' AND file_path < '/many0' AND title LIKE '%7%'`);
  const count = (where: string) =>
    getDb().prepare(`SELECT count(*) FROM image_metadata WHERE ${where}`).pluck().get();
  const { paths } = await searchList({ ...ANY, query: 'row', folder: '/many' });
  expect(new Set(paths).size).toBe(count(`title LIKE 'row%'`));
  expect(paths).toHaveLength(new Set(paths).size);
  expect((await searchList({ ...ANY, query: 'row 29999' })).paths).toEqual(['/many/29999.jpg']);

  const left = AbortSignal.abort();
  expect((await searchList({ ...ANY, query: 'row' }, left)).total).toBe(0);
});
