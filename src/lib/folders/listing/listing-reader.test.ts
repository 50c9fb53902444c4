import { expect, it } from 'vitest';
import type { EnrichedFile } from '../../../../common/library/records';
import { fileAt, listingOf } from '../../../../tests/page/test-page';
import { createListingReader } from './listing-reader';

const before = ['a', 'b', 'c', 'd'].map((name) => fileAt(`/p/${name}.jpg`, { keywords: ['sea'] }));
const [a, b, c, d] = before as [EnrichedFile, EnrichedFile, EnrichedFile, EnrichedFile];
const edited = { ...b, title: 'x"},{"name":"y\\' };
const added = fileAt('/p/bb "quoted".jpg');

it.each([
  ['nothing has changed', [a, b, c, d], 4],
  ['one file has changed', [a, edited, c, d], 3],
  ['a file came', [a, b, added, c, d], 4],
  ['a file went', [a, c, d], 3],
  ['much happened', [added, edited, d], 1],
  ['all files went', [], 0],
])('reads the listing, and keeps the files that are still true, when %s', (_case, files, keptCount) => {
  const read = createListingReader();
  const shown = read('/p', JSON.stringify(listingOf(...before)));
  const listing = read('/p', JSON.stringify(listingOf(...files)), shown);
  expect(listing).toEqual(listingOf(...files));
  expect(listing.files.filter((file) => shown.files.includes(file))).toHaveLength(keptCount);
  expect(listing === shown).toBe(files.length === 4 && keptCount === 4);
  expect(listing.folders).toBe(shown.folders);
});

it('the server has the last word on what the page changed itself', () => {
  const read = createListingReader();
  const listing = read('/p', JSON.stringify(listingOf(a, b)));
  const [readA, readB] = listing.files as [EnrichedFile, EnrichedFile];
  const shown = {
    ...listing,
    files: [
      { ...readA, metadataComplete: true },
      { ...readB, metadataComplete: true },
    ],
  };
  const next = read('/p', JSON.stringify(listingOf({ ...a, metadataComplete: true }, b)), shown);
  expect(next.files[0]).toBe(shown.files[0]);
  expect(next.files[1]).toEqual(b);
});

it('also reads answers that are put together in another way', () => {
  const files = [{ path: '/p/a.jpg', name: 'a.jpg' }];
  const read = createListingReader();
  expect(read('/p', JSON.stringify({ totalFiles: 1, folders: [], files })).files).toEqual(files);
});
