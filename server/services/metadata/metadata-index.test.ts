import { normalize } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { ImageMetadata } from '../../../common/library/records';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase, getDb } from '../storage/database';
import { setSetting } from '../storage/settings';
import { emptyMetadata } from './embedded/embedded-import';
import { setFolderFlag } from './folder-flags';
import {
  batchCheckMetadataStatus,
  batchGetListedMetadata,
  getCachedMetadataAny,
  getEditableMetadata,
  invalidateFolderMetadataCache,
  saveMetadataCache,
  saveMetadataCacheBatch,
  updateMetadataMtime,
} from './metadata-index';
import { rememberLastNumber } from './metadata-upsert';

beforeEach(() => {
  openMemoryDatabase();
});

afterEach(closeDatabase);

function record(fields: Partial<ImageMetadata> = {}): ImageMetadata {
  return { ...emptyMetadata(), ...fields };
}

function column(name: string, path: string): unknown {
  return getDb()
    .prepare(`SELECT ${name} FROM image_metadata WHERE file_path = ?`)
    .pluck()
    .get(normalize(path));
}

function setColumn(name: string, path: string, value: string | number): void {
  getDb().prepare(`UPDATE image_metadata SET ${name} = ? WHERE file_path = ?`).run(value, normalize(path));
}

describe('saving', () => {
  it('gives back the whole record as it was stored', () => {
    const metadata = record({
      title: ' A "quiet"\nmorning',
      keywords: ['', ' ', ' sea ', 'sea'],
      width: 6000,
      height: 4000,
      dateCreated: 'Sun Nov 23 2025',
      creator: 'Ann',
      category2: 'Travel',
      country: 'Peru',
      mature: true,
      render3d: true,
      modelRelease: true,
      shutterReleases: [{ id: '7', name: 'Ann' }],
      gettyReleaseDocs: ['ann/release.pdf'],
    });
    saveMetadataCache('/lib/a.jpg', 5.25, metadata);
    expect(metadata).toMatchObject({ title: 'A quiet morning', keywords: ['sea', 'sea'] });
    expect(getEditableMetadata('/LIB/A.JPG', 5.25)).toEqual(metadata);
    expect(getEditableMetadata('/lib/a.jpg', 5.5)).toBeNull();
    expect(metadata).toMatchObject(getCachedMetadataAny('/lib/a.jpg')!);
  });

  it.each([
    [['Ann', 'Bob'], 'Ann,Bob'],
    [['Ann', 'Bob, Jr'], ''],
    [['Bob, Jr'], 'Bob, Jr'],
  ])('derives the release name of %j', (adobeReleaseTitles, releaseName) => {
    const metadata = record({ adobeReleaseTitles, releaseName: 'whatever' });
    saveMetadataCache('/a.jpg', 1, metadata);
    expect(metadata.releaseName).toBe(releaseName);
    expect(getCachedMetadataAny('/a.jpg')).toMatchObject({ adobeReleaseTitles, releaseName });
  });

  it('adds the type of its folder to a new file only', () => {
    setFolderFlag(normalize('/news'), 'editorial', true);
    const metadata = record();
    saveMetadataCache('/news/may/a.jpg', 1, metadata);
    expect(metadata.editorial).toBe(true);
    saveMetadataCache('/news/may/a.jpg', 1, record({ editorial: false }));
    expect(getCachedMetadataAny('/news/may/a.jpg')?.editorial).toBe(false);
  });

  it('notices that a folder got another type between two saves', () => {
    saveMetadataCache('/lib/a.jpg', 1, record());
    setFolderFlag(normalize('/lib'), 'illustration', true);
    saveMetadataCache('/lib/b.jpg', 1, record());
    expect(getCachedMetadataAny('/lib/b.jpg')?.illustration).toBe(true);
  });

  it('leaves the shot speed and the first spelling of the path', () => {
    saveMetadataCache('/lib/Clip.mp4', 1, record());
    setColumn('shot_speed', '/lib/Clip.mp4', 'Real Time');
    saveMetadataCache('/LIB/clip.MP4', 2, record({ title: 'new' }));
    expect(column('shot_speed', '/lib/clip.mp4')).toBe('Real Time');
    expect(column('file_path', '/lib/clip.mp4')).toBe(normalize('/lib/Clip.mp4'));
  });

  it('keeps one row for a file whose path is written in two ways', () => {
    saveMetadataCache('/lib//sub/../a.jpg', 1, record({ title: 'one' }));
    expect(getCachedMetadataAny('/lib/a.jpg')?.title).toBe('one');
    expect(getCachedMetadataAny('/lib/./a.jpg')?.title).toBe('one');
  });

  it('stores nothing of a batch in which one entry fails', () => {
    const broken = record({ title: 7 as unknown as string });
    const entries = [record({ title: 'fine' }), broken].map((metadata, i) => ({
      filePath: `/${i}.jpg`,
      mtime: 1,
      metadata,
    }));
    expect(() => saveMetadataCacheBatch(entries)).toThrow();
    expect(getCachedMetadataAny('/0.jpg')).toBeNull();
  });
});

it('gives no photo the number of a deleted one, also after a restart', () => {
  const numberOf = (path: string) => {
    saveMetadataCache(path, 1, record());
    return Number(column('rowid', path));
  };
  const remove = (path: string) =>
    getDb().prepare('DELETE FROM image_metadata WHERE file_path = ?').run(path);
  const numbers = [numberOf('/a.jpg'), numberOf('/b.jpg')];
  expect(numberOf('/b.jpg')).toBe(numbers[1]);
  remove('/b.jpg');
  numbers.push(numberOf('/b.jpg'));
  rememberLastNumber();
  const started = numberOf('/c.jpg');
  remove('/c.jpg');
  // As after a backup was put back: nothing that is stored tells of the last one.
  vi.spyOn(Date, 'now').mockReturnValue(started + 1000);
  onTestFinished(() => void vi.restoreAllMocks());
  rememberLastNumber();
  numbers.push(started, numberOf('/c.jpg'));
  expect(new Set(numbers).size).toBe(5);
  const all = () => getDb().prepare('SELECT file_path, rowid FROM image_metadata').all();
  const before = all();
  getDb().exec('VACUUM');
  expect(all()).toEqual(before);
});

describe('reading many rows', () => {
  const words = Array.from({ length: 20 }, (_, i) => `word${i}`);

  it('answers by path key, and only for files that have a row', () => {
    saveMetadataCache(
      '/Lib/A.jpg',
      1,
      record({ title: 't', description: 'd', keywords: words, editorial: true }),
    );
    const paths = ['/lib/a.jpg', '/lib/none.jpg', '/lib/x/../a.jpg'];
    expect([...batchCheckMetadataStatus(paths)]).toEqual([
      ['/lib/a.jpg', true],
      ['/lib/x/../a.jpg', true],
    ]);
    const listed = {
      mtime: 1,
      mayBeNew: false,
      ownFlags: { editorial: true, aiGenerated: false, illustration: false },
      text: {
        title: 't',
        description: 'd',
        keywords: words,
        keywordCount: 20,
        number: column('rowid', '/lib/a.jpg'),
        dateCreated: null,
        shotSpeed: null,
      },
    };
    expect(batchGetListedMetadata(paths)).toEqual([listed, undefined, listed]);
    setSetting('readyMinKeywords', '21');
    expect(batchCheckMetadataStatus(paths).get('/lib/a.jpg')).toBe(false);
  });

  it('reads more paths than one statement takes', () => {
    const paths = Array.from({ length: 1001 }, (_, i) => `/lib/${i}.jpg`);
    saveMetadataCacheBatch(paths.map((filePath) => ({ filePath, mtime: 1, metadata: record() })));
    expect(batchCheckMetadataStatus(paths).size).toBe(1001);
  });

  it('survives a damaged row, which only the single read refuses', () => {
    saveMetadataCache('/a.jpg', 1, record({ title: 't', description: 'd', keywords: words }));
    setColumn('keywords', '/a.jpg', 'no list');
    expect(batchCheckMetadataStatus(['/a.jpg']).get('/a.jpg')).toBe(false);
    expect(batchGetListedMetadata(['/a.jpg'])[0]?.text.keywords).toEqual([]);
    expect(() => getCachedMetadataAny('/a.jpg')).toThrow('a.jpg');
  });
});

it('reads of damaged release lists what can be read', () => {
  saveMetadataCache('/a.jpg', 1, record());
  setColumn(
    'shutter_releases',
    '/a.jpg',
    '[{"name":"x"},{"id":"","name":"x"},{"id":"7","name":5},["8"],null]',
  );
  setColumn('adobe_release_titles', '/a.jpg', '["Ann",5,null," Bob "]');
  setColumn('getty_release_docs', '/a.jpg', '{');
  expect(getCachedMetadataAny('/a.jpg')).toMatchObject({
    shutterReleases: [{ id: '7', name: '' }],
    adobeReleaseTitles: ['Ann', ' Bob '],
    gettyReleaseDocs: [],
  });
});

it('marks rows stale and stamps them', () => {
  for (const path of ['/lib/a.jpg', '/lib/sub/b.jpg', '/library/c.jpg']) saveMetadataCache(path, 9, record());
  expect(invalidateFolderMetadataCache('/lib')).toBe(2);
  expect(getEditableMetadata('/lib/sub/b.jpg', 9)).toBeNull();
  expect(getEditableMetadata('/library/c.jpg', 9)).not.toBeNull();

  expect(updateMetadataMtime('/library/c.jpg', 12, 9)).toBe(true);
  // An edit that has looked at the file before we wrote into it.
  saveMetadataCache('/library/c.jpg', 9, record());
  expect(getEditableMetadata('/library/c.jpg', 12)).not.toBeNull();
  // What another program had written before is not known yet.
  expect(updateMetadataMtime('/lib/a.jpg', 12, 9)).toBe(false);
  saveMetadataCache('/lib/a.jpg', 12, record());
  expect(getEditableMetadata('/lib/a.jpg', 12)).toBeNull();
});
