import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serve } from '../../../tests/page/serve';
import { fetchFolderData } from './folder-data';
import { deleteFolderWarning } from './folder-flags';

const NO_TYPE = { commercial: false, editorial: false, aiGenerated: false, illustration: false };

/** What the two routes answer; a number refuses with that status. */
let hints: object | number;
let flags: object | number;

beforeEach(() => {
  serve({
    '*': (_body, url) => {
      const answer = url.pathname.startsWith('/api/folder-data') ? hints : flags;
      return typeof answer === 'number' ? new Response('{}', { status: answer }) : Response.json(answer);
    },
  });
});

afterEach(() => vi.unstubAllGlobals());

test('hints that cannot be read are an error and never an empty record', async () => {
  hints = 500;
  await expect(fetchFolderData('/a')).rejects.toThrow('Failed to read folder data');
});

test.each([
  ['hints', { keywords: 'sea' }, {}, true],
  ['only blank hints', { keywords: ' ' }, {}, false],
  ['a type under another spelling', {}, { 'D:/Photos/Sea/': { ...NO_TYPE, editorial: true } }, true],
  ['an explicit lack of type', {}, { 'd:\\photos\\sea': NO_TYPE }, false],
  ['nothing that could be read', 500, 500, false],
])('deleting a folder with %s', async (_case, storedHints, storedFlags, warns) => {
  hints = storedHints;
  flags = storedFlags;
  const warning = await deleteFolderWarning('d:\\photos\\sea', (key) => key);
  expect(warning).toBe(warns ? 'common:dialog.deleteCarriesSettings' : null);
});
