import { normalize } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { ImageMetadata } from '../../../common/library/records';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase, getDb } from '../storage/database';
import { emptyMetadata } from './embedded/embedded-import';
import { noteEdit } from './embedded/write-notes';
import { saveReadMetadata } from './found-metadata';
import { getCachedMetadataAny, getEditableMetadata, saveMetadataCache } from './metadata-index';

beforeEach(() => {
  openMemoryDatabase();
});

afterEach(closeDatabase);

const record = (fields: Partial<ImageMetadata> = {}): ImageMetadata => ({ ...emptyMetadata(), ...fields });

function setColumn(name: string, value: string | number): void {
  getDb()
    .prepare(`UPDATE image_metadata SET ${name} = ? WHERE file_path = ?`)
    .run(value, normalize('/a.jpg'));
}

const found = (firstSight: boolean) => ({
  filePath: '/a.jpg',
  mtime: 20,
  size: 7,
  firstSight,
  metadata: record({ title: 'from the file', width: 640, height: 480 }),
});

it('adds a new file, but does not bring back one that was removed during the read', () => {
  saveReadMetadata([found(false)]);
  expect(getCachedMetadataAny('/a.jpg')).toBeNull();
  saveReadMetadata([found(true)]);
  expect(getEditableMetadata('/a.jpg', 20)?.title).toBe('from the file');
});

it('does not undo a save that came in between', () => {
  saveMetadataCache('/a.jpg', 10, record({ title: 'by hand' }));
  const entry = found(true);
  saveReadMetadata([entry]);
  expect(getEditableMetadata('/a.jpg', 20)).toMatchObject({ title: 'by hand', width: 640, height: 480 });
  expect(entry.metadata.title).toBe('by hand');
});

it('takes the texts that another program has added, and none that somebody has deleted', () => {
  const imported = record({ title: 'from the file', description: 'from the file', country: 'Peru' });
  const readAfter = (mtime: number, earlierState = '7 10') => {
    saveMetadataCache('/a.jpg', 1, record({ title: 'by hand' }));
    setColumn('file_mtime', mtime);
    setColumn('date_tags_of', `7 ${mtime}`);
    saveReadMetadata([{ ...found(false), imported, earlierState }]);
    // Another read that began as early. The first must not have noted what it found.
    const entry = { ...found(false), imported, earlierState };
    saveReadMetadata([entry]);
    return entry.metadata;
  };
  expect(readAfter(10)).toMatchObject({ title: 'by hand', description: 'from the file', country: 'Peru' });
  // Exported anew from the original.
  saveMetadataCache('/a.jpg', 1, record({ description: 'Two boats' }));
  setColumn('file_mtime', 10);
  saveReadMetadata([{ ...found(false), imported: record({ description: 'OLYMPUS DIGITAL CAMERA' }) }]);
  expect(getCachedMetadataAny('/a.jpg')?.description).toBe('Two boats');
  // The file was written while it was read.
  expect(readAfter(30).description).toBe('');
  // An older copy has taken its place.
  expect(readAfter(30, '7 30').description).toBe('from the file');
  // It has yet to be.
  noteEdit('/a.jpg', { changed: ['description'], typed: {}, saved: {} });
  expect(readAfter(10).description).toBe('');
});
