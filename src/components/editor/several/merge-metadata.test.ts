/*
 * Merges pairs of records that differ in at most one field, to pin down when a value counts as
 * shared and when the mark replaces it.
 */
import { expect, it } from 'vitest';
import { EMPTY_RECORD } from '../../../../tests/page/fake-server';
import { MIXED, mergeFileMetadata } from './merge-metadata';

const jo = { id: '1', name: 'Jo' };
const ann = { id: '2', name: 'Ann' };

it.each([
  ['title', 'Sea', 'sea', false],
  ['copyright', null, '', true],
  ['keywords', ['sea', 'boat'], ['boat', 'sea'], false],
  ['adobeReleaseTitles', ['Jo', 'Ann'], ['Ann', 'Jo'], true],
  ['adobeReleaseTitles', ['Jo', 'Jo'], ['Jo', 'Ann'], false],
  ['shutterReleases', [jo, ann], [ann, { id: '1', name: 'Joseph' }], true],
])('two files with %s %j and %j count as equal: %s', (field, a, b, isShared) => {
  const merged = mergeFileMetadata([
    { ...EMPTY_RECORD, [field]: a },
    { ...EMPTY_RECORD, [field]: b },
  ]);
  // A shared null is expected as '', since the merge fills it from the empty metadata; a shared
  // list comes out as the first file has it.
  expect(merged[field as keyof typeof merged]).toEqual(isShared ? (a ?? '') : MIXED);
});
