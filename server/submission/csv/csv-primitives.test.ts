import { expect, it, test } from 'vitest';
import { EDITORIAL_DATE_PRESETS, formatEditorialDatePattern } from '../../../common/library/editorial-date';
import { safeCsvBase, timestampedCsvName } from './csv-file-names';
import { buildCsvLine, capTitleAtWord, isEditorialDescription } from './csv-primitives';

it('quotes only the cells that need it', () => {
  expect(buildCsvLine(['', ',', 'a"b', 'a\nb', 'a\rb', ' a ', ''])).toBe(',",","a""b","a\nb","a\rb", a ,');
});

test.each([
  ['short   ', 'short   '],
  ['0123456789', '0123456789'],
  ['01234 6789 x', '01234 6789'],
  ['01234 67890', '01234'],
  ['012      9012', '012'],
  ['0123456789012', '0123456789'],
  [' 123456789012', ' 123456789'],
  ['012345678😀', '012345678'],
  ['01234567😀x', '01234567😀'],
  [' '.repeat(12), ''],
])('caps "%s" at ten units', (title, capped) => {
  expect(capTitleAtWord(title, 10)).toBe(capped);
});

it('knows a dateline in every offered pattern, and nothing less than a date with a place', () => {
  for (const preset of EDITORIAL_DATE_PRESETS) {
    const date = formatEditorialDatePattern(new Date(2025, 1, 3), preset);
    expect(isEditorialDescription(`${date} - Lisbon, Portugal: A tram`), preset).toBe(true);
  }
  const placeFirst = [
    'BERGEN, NORWAY - MAY 12, 2019: A tram',
    'Winston-Salem, N.C., USA – 3 Sep 2019: A tram',
    'London, UK - June 3: A tram on June 3, 2019 in London',
  ];
  expect(placeFirst.filter(isEditorialDescription)).toEqual(placeFirst);
  const ordinary = [
    '',
    'Warning: wet floor',
    'Lisbon, Portugal: A tram',
    'Feb 13 2025 - a tram',
    'Top 10 2025 - Cars: a list',
    'On Feb 13 2025 - Lisbon: A tram',
    'Lisbon, Portugal - May 12: A tram',
    'Independence Day - July 4: fireworks for the party of 2027',
    'Happy Independence Day, USA - July 4: fireworks for the party of 2027',
    'Party pack - 10 decorations: balloons, flags and hats for 2027',
    'Advent calendar - December 24: a star',
    'Save the date, wedding card - June 12, 2027: roses',
  ];
  expect(ordinary.filter(isEditorialDescription)).toEqual([]);
});

it('names files after their folder and the local time', () => {
  expect(['/a/Été 2024/', '/a/東京', '/a/x.y-😀', '/'].map(safeCsvBase)).toEqual([
    '_t__2024',
    '__',
    'x_y-__',
    'export',
  ]);
  expect(timestampedCsvName('a-b c', 'pond5', new Date(2026, 1, 3, 9, 5, 7))).toBe(
    'a-b c_pond5_20260203_090507.csv',
  );
});
