import { expect, test } from 'vitest';
import { chunkArray, generateBatchId, resolveContentType } from './batch-grouping';

test('editorial goes before AI, and AI before illustration', () => {
  const flags = { editorial: true, aiGenerated: true, illustration: true };
  expect([resolveContentType(flags), resolveContentType({ ...flags, editorial: false })]).toEqual([
    'editorial',
    'ai',
  ]);
});

test('a batch is named by the local time', () => {
  expect(generateBatchId('adobe', new Date(2026, 2, 1, 0, 5, 9, 7))).toMatch(
    /^adobe_20260301_000509_007_[0-9a-f]{4}$/,
  );
});

test('the last chunk holds the rest, and none is empty', () => {
  expect([[], [1, 2], [1, 2, 3]].map((list) => chunkArray(list, 2))).toEqual([[], [[1, 2]], [[1, 2], [3]]]);
});
