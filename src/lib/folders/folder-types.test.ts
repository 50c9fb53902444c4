import { expect, test } from 'vitest';
import { contentTypeSlug, getWorkspaceGroup, orderedContentTypeGroups } from './folder-types';

test.each([
  ['', ['default', 'commercial', 'editorial', 'ai', 'illustration']],
  ['illustration,default', ['illustration', 'default', 'commercial', 'editorial', 'ai']],
  ['video,ai,ai', ['ai', 'default', 'commercial', 'editorial', 'illustration']],
])('the order "%s" gives %j', (order, expected) => {
  expect(orderedContentTypeGroups(order).map(({ id }) => id)).toEqual(expected);
});

test.each([
  [{ editorial: true, aiGenerated: true }, 'editorial', 'editorial'],
  [{ aiGenerated: true, commercial: true }, 'ai', 'ai-generated'],
  [{ commercial: true, illustration: true }, 'commercial', 'commercial'],
  [undefined, 'default', 'default'],
])('flags %o group as %s', (flags, group, slug) => {
  expect(getWorkspaceGroup(flags)).toBe(group);
  expect(contentTypeSlug(flags)).toBe(slug);
});
