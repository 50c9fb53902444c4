import { act } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { startFakeServer } from '../../../../tests/page/fake-server';
import { inPage } from '../../../../tests/page/test-page';
import { subscribeServerEvents } from '../../../lib/client/event-bus';
import { metadataQuery } from '../../../lib/files/stored-metadata';
import { useReleaseFolderMoves } from '../../../lib/releases/folder-moves';
import { editFile, saveEdits } from '../../../processing/edits/pending-edits';

vi.mock('../../../lib/client/event-bus');

afterEach(() => vi.unstubAllGlobals());

it.each([
  ['stored', { title: 'Beach' }, ['Alexa/a.pdf']],
  ['just chosen', { gettyReleaseDocs: ['Alex/b.pdf', 'Kim/c.pdf'] }, ['Alexa/b.pdf', 'Kim/c.pdf']],
])('saves a %s document under its new path when another page renames the model', async (_, edit, saved) => {
  const server = startFakeServer({ '/p/a.jpg': { gettyReleaseDocs: ['Alex/a.pdf'] } });
  const { client, render } = inPage();
  const subscribe = vi.mocked(subscribeServerEvents<'status'>).mockReturnValue(() => {});
  render(useReleaseFolderMoves);
  await client.fetchQuery(metadataQuery('/p/a.jpg'));
  editFile(client, '/p/a.jpg', edit);

  const [, tell] = subscribe.mock.lastCall!;
  act(() => tell({ type: 'releases:folder-moved', from: 'Alex', to: 'Alexa' }));
  await saveEdits('/p/a.jpg');

  expect(server.saves().map(({ body }) => body.gettyReleaseDocs)).toEqual([saved]);
});
