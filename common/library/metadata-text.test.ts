import { describe, expect, it } from 'vitest';
import {
  isMetadataReady,
  parseMinKeywords,
  sanitizeMetadataFields,
  sanitizeMetadataText,
} from './metadata-text';

describe('sanitizeMetadataText', () => {
  it.each([
    ['A "quiet" morning', 'A quiet morning'],
    ['first line\r\nsecond line\n', 'first line second line'],
    ['tab\t\u3000and\u00a0wide', 'tab and wide'],
    ['"', ''],
    ["it’s “fine”, isn't it; yes", "it’s “fine”, isn't it; yes"],
  ])('%j becomes %j', (dirty, clean) => {
    expect(sanitizeMetadataText(dirty)).toBe(clean);
    expect(sanitizeMetadataText(clean)).toBe(clean);
  });
});

it('drops keywords that hold nothing, keeps order and duplicates, splits nothing', () => {
  const keywords = ['', '  ', '"', 7, ' sea ', 'a, b', 'sea'];
  expect(sanitizeMetadataFields({ title: ' t ', description: '', keywords })).toEqual({
    title: 't',
    description: '',
    keywords: ['sea', 'a, b', 'sea'],
  });
});

describe('isMetadataReady', () => {
  const words = (count: number) => Array.from({ length: count }, (_, i) => `word${i}`);
  it.each([
    ['enough keywords', 't', 'd', 20, 20, true],
    ['one keyword short', 't', 'd', 19, 20, false],
    ['blank title', '   ', 'd', 40, 20, false],
    ['blank description', 't', '\n', 40, 20, false],
    ['no keyword under the lowest floor', 't', 'd', 0, 1, false],
  ])('%s', (_case, title, description, count, floor, ready) => {
    expect(isMetadataReady({ title, description, keywords: words(count) }, floor)).toBe(ready);
  });
});

it.each([
  [null, 20],
  ['', 20],
  ['0', 20],
  ['-3', 20],
  ['2.5', 20],
  ['many', 20],
  ['0x10', 20],
  [' 15 ', 15],
  ['12.0', 12],
  ['3e1', 30],
])('a stored keyword floor of %j means %i', (stored, floor) => {
  expect(parseMinKeywords(stored, 20)).toBe(floor);
});
