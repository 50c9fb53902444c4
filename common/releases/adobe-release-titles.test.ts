import { expect, it } from 'vitest';
import { findCommaBearingTitle, joinAdobeReleaseTitles } from './adobe-release-titles';

it.each([
  [[], '', null],
  [['  Ann  '], 'Ann', null],
  [['Smith, Ann'], 'Smith, Ann', 'Smith, Ann'],
  [['Ann', 'Bob'], 'Ann,Bob', null],
  [['Ann', ' B,C '], '', 'B,C'],
  [['', '  ', 5, null, 'Ann'], 'Ann', null],
  [['', 'Smith, Ann'], 'Smith, Ann', 'Smith, Ann'],
])('%j joins to %j', (titles, joined, commaBearing) => {
  expect(joinAdobeReleaseTitles(titles)).toBe(joined);
  expect(findCommaBearingTitle(titles)).toBe(commaBearing);
});
