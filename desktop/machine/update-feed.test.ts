import { expect, it } from 'vitest';
import { acceptUpdateJson } from './update-feed';

const feed = { schemaVersion: 1, version: '1.0.40', highlights: ['Faster'] };

it.each([
  [
    'a full document',
    { ...feed, fullChangelog: 'https://x', extra: 1 },
    { ...feed, fullChangelog: 'https://x' },
  ],
  ['a changelog that is no text', { ...feed, fullChangelog: 5 }, feed],
  ['another schema', { ...feed, schemaVersion: 2 }, null],
  ['no version', { ...feed, version: undefined }, null],
  ['a number among the highlights', { ...feed, highlights: ['a', 1] }, null],
  ['nothing', null, null],
])('reads %s', (_, document, accepted) => {
  expect(acceptUpdateJson(document)).toEqual(accepted);
});
