import { expect, test } from 'vitest';
import { getWorkspaceGroup, orderedContentTypeGroups } from './folder-types';

test.each([
  ['', ['default', 'commercial', 'editorial', 'ai', 'illustration']],
  ['illustration,default', ['illustration', 'default', 'commercial', 'editorial', 'ai']],
  ['video,ai,ai', ['ai', 'default', 'commercial', 'editorial', 'illustration']],
])('the order "%s" gives %j', (order, expected) => {
  expect(orderedContentTypeGroups(order).map(({ id }) => id)).toEqual(expected);
});

test.each([
  [{ editorial: true, aiGenerated: true }, 'editorial'],
  [{ aiGenerated: true, commercial: true }, 'ai'],
  [{ commercial: true, illustration: true }, 'commercial'],
  [undefined, 'default'],
])('flags %o group as %s', (flags, group) => {
  expect(getWorkspaceGroup(flags)).toBe(group);
});
