import { expect, it } from 'vitest';
import type { SortField } from '../../../lib/view/grid-view-state';
import type { ListedFile } from './filter';
import { fileComparator, fileListSignature, nextSortSeed, seededFnv1a } from './sort';

const file = (name: string, more: Partial<ListedFile> = {}): ListedFile => ({
  name,
  path: `/photos/${name}`,
  size: 1,
  modifiedTime: Date.UTC(2025, 0, 1),
  createdTime: Date.UTC(2024, 0, 1),
  mediaType: 'photo',
  ...more,
});

const sorted = (files: ListedFile[], ...order: Parameters<typeof fileComparator>) =>
  files.toSorted(fileComparator(...order)).map(({ name }) => name);

const names = Array.from({ length: 12 }, (_, at) => file(`${at}.jpg`));

it.each<[SortField, ListedFile[]]>([
  ['name', [file('IMG_2.jpg'), file('img_10.jpg'), file('Ümit.jpg'), file('vase.jpg')]],
  [
    'type',
    [
      file('ai', { aiGenerated: true }),
      file('editorial', { editorial: true, aiGenerated: true }),
      file('illustration', { illustration: true }),
      file('plain'),
      file('raw', { mediaType: 'raw', editorial: true }),
      file('clip', { mediaType: 'video', aiGenerated: true }),
    ],
  ],
  ['duration', [file('photo'), file('flash', { duration: 0 }), file('clip', { duration: 9 })]],
  ['ready', [file('unread', { metadataComplete: null }), file('ready', { metadataComplete: true })]],
  [
    'capture_date',
    [
      file('taken before', { captureDate: new Date(2020, 1, 1).toString() }),
      file('read at home', { captureDate: 'Thu Jun 02 2022 06:00:00 GMT+0200 (CEST)' }),
      file('read in Tokyo', { captureDate: 'Thu Jun 02 2022 06:30:00 GMT+0900 (JST)' }),
      file('a clip, copied later', { modifiedTime: Date.UTC(2023, 5, 1) }),
      file('never told'),
      file('a clip from an archive without times', {
        createdTime: Date.UTC(2024, 2, 1),
        modifiedTime: Date.UTC(1980, 0, 1),
      }),
      file('unreadable', { captureDate: 'a sunny day', createdTime: Date.UTC(2024, 5, 1) }),
      file('taken after', { captureDate: new Date(2025, 1, 1).toString() }),
    ],
  ],
  ['ss_status', [file('elsewhere', { adobeStatus: 3 }), file('uploaded', { shutterstockStatus: 2 })]],
])('orders by %s', (field, inOrder) => {
  const expected = inOrder.map(({ name }) => name);
  expect(sorted(inOrder.toReversed(), field, 'asc')).toEqual(expected);
  expect(sorted(inOrder, field, 'desc')).toEqual(expected.toReversed());
});

it('keeps files that are alike in their order, whatever the direction', () => {
  const expected = names.map(({ name }) => name);
  expect(sorted(names, 'size', 'asc')).toEqual(expected);
  expect(sorted(names, 'size', 'desc')).toEqual(expected);
});

it('shuffles by its seed alone', () => {
  const shuffled = sorted(names, 'random', 'asc', 7);
  expect(sorted(names.toReversed(), 'random', 'asc', 7)).toEqual(shuffled);
  expect(sorted(names, 'random', 'desc', 7)).toEqual(shuffled.toReversed());
  expect(sorted(names, 'random', 'asc', 8)).not.toEqual(shuffled);
  expect(nextSortSeed('random', 7)).not.toBe(7);
  expect(nextSortSeed('name', 7)).toBe(7);
  // Known values of FNV-1a: an order that was saved must come back in every later version.
  expect(seededFnv1a(0, '')).toBe(2166136261);
  expect(seededFnv1a(0, 'abc')).toBe(440920331);
});

it('knows a list by its files, not by their order', () => {
  expect(fileListSignature(names.toReversed())).toBe(fileListSignature(names));
  expect(fileListSignature(names.slice(1))).not.toBe(fileListSignature(names));
  expect(fileListSignature([])).toBe('0::0');
});
