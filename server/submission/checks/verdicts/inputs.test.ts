import { expect, test } from 'vitest';
import { parsePageRange } from './page-range';
import { parseFileIds, parseMappings } from './verdict-import';

test.each([
  [['10', ' 10x'], 1, 10],
  [['3-10', '3 - 10'], 3, 10],
  [['500'], 1, 500],
  [['10-3', '0-5', '0', '-5', 'abc', '', null], 1, 100],
])('%j are pages %i to %i', (texts, startPage, endPage) => {
  for (const text of texts) expect(parsePageRange(text)).toEqual({ startPage, endPage });
});

test.each([
  ['ids.txt', '123\r\n "456" ,a.jpg\nabc def\n\n', ['123', '456']],
  ['IDS.JSON', '[1, " 2 ", "", null, {}]', ['1', '2']],
  ['ids.json', '{"id": 1}', []],
])('ids of %s: %j', (name, content, ids) => {
  expect(parseFileIds(content, name)).toEqual(ids);
});

test.each([
  ['list.csv', '1\n"2", \'b c.jpg\',more\nx y,z.jpg'],
  ['list.json', '[{"name": "a.jpg"}, {"file_id": 2, "id": 9, "original_name": "b c.jpg"}, 3]'],
])('pairs of %s', (name, content) => {
  expect(parseMappings(content, name)).toEqual([{ fileId: '2', originalName: 'b c.jpg' }]);
});
