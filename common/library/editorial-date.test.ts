import { expect, it } from 'vitest';
import {
  EDITORIAL_DATE_PRESETS,
  formatEditorialDatePattern,
  hasEditorialDateCode,
  resolveEditorialDatePattern,
} from './editorial-date';

// Just after local midnight, when it is still the day before further west.
const date = new Date(2025, 1, 3, 0, 5);

it('writes the presets', () => {
  expect(EDITORIAL_DATE_PRESETS.map((preset) => formatEditorialDatePattern(date, preset))).toEqual([
    'Feb 3 2025',
    'Feb 3-2025',
    'Feb 3, 2025',
    'February 3, 2025',
    '3 Feb 2025',
    '2025-02-03',
  ]);
});

it.each([
  ['yyyy', 'yyyy', false],
  ['YYY', '25Y', true],
  ['YYYYY', '2025Y', true],
  ['MMMMM', 'February2', true],
  ['DDD', '033', true],
  ['Date', '3ate', true],
  ['on the day', 'on the day', false],
])('reads the longest code first: %s gives %s', (pattern, text, hasCode) => {
  expect(formatEditorialDatePattern(date, pattern)).toBe(text);
  expect(hasEditorialDateCode(pattern)).toBe(hasCode);
});

it('falls back only where nothing was typed', () => {
  const resolved = [undefined, null, '', '   ', ' MMM D ', 'abc'].map((stored) =>
    resolveEditorialDatePattern(stored, 'YYYY'),
  );
  expect(resolved).toEqual(['YYYY', 'YYYY', 'YYYY', 'YYYY', ' MMM D ', 'abc']);
});
