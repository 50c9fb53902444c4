import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { FolderData } from '../../../common/library/records';
import { createFolderOverrideReader, readFolderShootData } from './dates/shoot-date';
import {
  ALLOWED_KEYS,
  EMPTY_DATA,
  mergeDataTxt,
  parseDataTxt,
  readDataTxt,
  serializeDataTxt,
  updateFolderData,
} from './folder-data';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-hints-'));
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

const hintsFile = () => join(folder, 'data.txt');
const store = (text: string | Buffer) => writeFileSync(hintsFile(), text);
const stored = () => readFileSync(hintsFile(), 'utf8');
const withValues = (values: Partial<FolderData>): FolderData => ({ ...EMPTY_DATA, ...values });

it.each<[string, Partial<FolderData>]>([
  ['\ufeffKeywords : sunset, beach\r\n', { keywords: 'sunset, beach' }],
  ['prefix: title: Harbour', { prefix: 'title: Harbour' }],
  ['gps-coords: 22.3, 114.17\nCamera: X100\na note', { 'gps-coords': '22.3, 114.17' }],
  ['category: a\ncategory:', {}],
  ['constructor: x\n__proto__: y', {}],
])('parses %j', (text, values) => {
  expect(parseDataTxt(text)).toEqual(withValues(values));
});

it.each<[string, string, Partial<FolderData>, string]>([
  [
    'keeps notes and foreign lines in their places',
    'A  note\r\nKeywords : a\r\nCamera :X100\r\nlocation: Rome\r\n\r\nend',
    { keywords: 'b', prefix: 'p', category: 'c' },
    'A  note\nkeywords: b\nCamera :X100\n\nend\nprefix: p\ncategory: c\n',
  ],
  [
    'rewrites every line of a key',
    'category: a\ncategory:\n',
    { category: 'x' },
    'category: x\ncategory: x\n',
  ],
  ['appends right after the last text', 'a note\n\n \n', { prefix: 'p' }, 'a note\nprefix: p\n'],
  ['drops blank lines at the end', 'prefix: p\n\n\n', { prefix: 'p' }, 'prefix: p\n'],
  ['may leave nothing', 'prefix: p\n\n', {}, ''],
  ['keeps one key a line', '', { description: ' two\r\n lines ' }, 'description: two lines\n'],
  [
    'makes a list of a column',
    '',
    { keywords: 'lake\r\nlate sun,\n\nsnow\n' },
    'keywords: lake, late sun, snow\n',
  ],
])('merging %s', (_case, existing, values, expected) => {
  expect(mergeDataTxt(existing, withValues(values))).toBe(expected);
});

it('offers all keys in a new file', () => {
  const lines = serializeDataTxt(withValues({ 'gps-enabled': 'true' })).split('\n');
  expect(lines).toHaveLength(ALLOWED_KEYS.length + 1);
  expect(lines.slice(8, 11)).toEqual(['gps-coords: ', 'gps-enabled: true', 'gps-location-zoom: ']);
});

describe('changing a folder', () => {
  it('loses none of several changes at once, and leaves no drafts', async () => {
    store('My own notes\n');
    const keys = ALLOWED_KEYS.slice(0, 10);
    const spelled = (index: number) => (index % 2 ? `${folder}/` : join(folder, 'sub', '..'));
    await Promise.all(
      keys.map((key, index) => updateFolderData(spelled(index), (data) => ({ ...data, [key]: key }))),
    );
    expect(stored()).toBe(`My own notes\n${keys.map((key) => `${key}: ${key}\n`).join('')}`);
    expect(readdirSync(folder)).toEqual(['data.txt']);
  });

  it('does not write what is the same, nor what is declined', async () => {
    expect(await updateFolderData(folder, () => null)).toMatchObject({ wasWritten: false });
    expect(readdirSync(folder)).toEqual([]);
    store('prefix: p\n');
    expect(await updateFolderData(folder, (data) => data)).toMatchObject({ wasWritten: false });
  });

  it('reads lines of another character set, and keeps their bytes', async () => {
    const old = Buffer.from(
      'Notiz f\xfcr mich\nLocation : M\xfcnchen\ndescription: \xa5x\xa5\xa0\n',
      'latin1',
    );
    store(Buffer.concat([old, Buffer.from('keywords: 台北\n')]));
    expect(await readDataTxt(folder)).toMatchObject({ location: 'München', keywords: '台北' });
    await updateFolderData(folder, (data) => ({ ...data, prefix: 'Größe' }));
    expect(readFileSync(hintsFile())).toEqual(
      Buffer.concat([old, Buffer.from('keywords: 台北\nprefix: Größe\n')]),
    );
  });

  it('never writes over a file that cannot be read', async () => {
    const error = /not a file/;
    mkdirSync(hintsFile());
    await expect(updateFolderData(folder, () => withValues({ prefix: 'p' }))).rejects.toThrow(error);
    await expect(readDataTxt(folder)).rejects.toThrow(error);
    expect(readdirSync(folder)).toEqual(['data.txt']);
    // The next change is not held up.
    rmSync(hintsFile(), { recursive: true });
    expect(await updateFolderData(folder, (data) => ({ ...data, prefix: 'p' }))).toMatchObject({
      after: { prefix: 'p' },
    });
  });
});

it('an empty shoot-date line clears the hint but not the date that files get', async () => {
  store('Shoot-Date: 2018-09-07\nshoot-date:\nshoot-date-auto: FALSE\n');
  expect(parseDataTxt(stored())['shoot-date']).toBe('');
  expect(await readFolderShootData(folder)).toEqual({
    'shoot-date': '2018-09-07',
    'shoot-date-auto': 'FALSE',
  });
});

it.each(['little', 'big'])('reads what was saved as UTF-16, %s end first', async (end) => {
  const bytes = Buffer.from('\ufeffshoot-date: 2018-09-07\r\nshoot-date-auto: false\r\n', 'utf16le');
  store(end === 'big' ? bytes.swap16() : bytes);
  expect(await readDataTxt(folder)).toMatchObject({ 'shoot-date': '2018-09-07' });
  expect(await createFolderOverrideReader()(folder)).toEqual(new Date(2018, 8, 7));
});

it('reads the typed date of each folder once a batch', async () => {
  const readOverride = createFolderOverrideReader();
  expect(await readOverride(folder)).toBeNull();
  store('shoot-date: 2018-09-07\nshoot-date-auto: false\n');
  expect(await readOverride(folder.toUpperCase())).toBeNull();
  expect(await createFolderOverrideReader()(folder)).toEqual(new Date(2018, 8, 7));
});
