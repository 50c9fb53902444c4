import { expect, it } from 'vitest';
import { changeKeywords, keywordChange } from './keyword-changes';

const words = (text: string) => text.split(' ').filter(Boolean);

it.each([
  ['nothing new at others', 'sea boat', 'sea tram', 'sea boat', 'sea tram'],
  ['an addition beside one of others', 'sea boat', 'sea boat tram', 'sea boat sky', 'sea boat sky tram'],
  ['a removal beside one of others', 'sea boat', 'boat', 'sea', ''],
  ['an order, with what others have added and removed', 'a b c', 'c b a', 'a x b', 'b a x'],
  ['an addition in the middle', 'a b', 'a new b', 'a b x', 'a new b x'],
  ['the same addition as others', 'a', 'a b', 'a b', 'a b'],
  ['one of two equal ones', 'a a b', 'a b', 'a a b', 'a b'],
  ['a text that the index has cleaned', 'a"b', 'a"b c', 'ab x', 'ab x c'],
])('makes of a changed list what the edit meant: %s', (_case, before, after, stored, expected) => {
  const change = keywordChange([words(before)], words(after));
  expect(changeKeywords(words(before), change)).toEqual(words(after));
  expect(changeKeywords(words(stored), change)).toEqual(words(expected));
});

it('leads to the same end whichever of two lists is stored', () => {
  const befores = [['sea'], ['sea', 'sky']];
  for (const after of [['sea'], ['sea', 'sky', 'tram'], ['tram', 'sea']]) {
    const change = keywordChange(befores, after);
    expect(befores.map((before) => changeKeywords(before, change))).toEqual([after, after]);
  }
});
