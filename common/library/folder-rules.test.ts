import { expect, test } from 'vitest';
import { ruleFor } from './folder-rules';

test.each([
  ['no rules', 'D:\\Photos\\a.jpg', [], false],
  ['inside an included folder', 'D:\\Photos\\a.jpg', ['d:/photos/'], true],
  ['a sibling with a longer name', 'D:\\Photos 2\\a.jpg', ['D:\\Photos'], false],
  ['in an excluded subfolder', 'D:\\Photos\\Raw\\a.jpg', ['D:\\Photos', '!D:\\Photos\\Raw'], false],
  [
    'the deepest rule, whatever the order',
    'D:\\Photos\\Raw\\a.jpg',
    ['D:\\Photos\\Raw', '!D:\\Photos'],
    true,
  ],
  ['a whole drive', 'E:\\Raw\\a.jpg', ['E:\\', '!E:\\Private'], true],
  ['the first of two rules for one folder', 'D:\\Photos\\a.jpg', ['!D:\\Photos', 'D:\\Photos'], false],
])('include rules: %s', (_case, path, rules, included) => {
  expect(ruleFor(path, rules) === 'included').toBe(included);
});
