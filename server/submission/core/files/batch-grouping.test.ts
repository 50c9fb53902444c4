import { expect, test } from 'vitest';
import { chunkArray, resolveContentType } from './batch-grouping';

test('editorial goes before AI, and AI before illustration', () => {
  const flags = { editorial: true, aiGenerated: true, illustration: true };
  expect([resolveContentType(flags), resolveContentType({ ...flags, editorial: false })]).toEqual([
    'editorial',
    'ai',
  ]);
});

test('the last chunk holds the rest, and none is empty', () => {
  expect([[], [1, 2], [1, 2, 3]].map((list) => chunkArray(list, 2))).toEqual([[], [[1, 2]], [[1, 2], [3]]]);
});
