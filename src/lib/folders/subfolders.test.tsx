import { QueryClientProvider } from '@tanstack/react-query';
import { renderHook, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { type Route, serve } from '../../../tests/page/serve';
import { folderContentsKey } from '../client/queries';
import { createQueryClient } from '../client/query-client';
import { SourceUnavailableError } from '../files/sources';
import { dropNestedFolderContentsQueries, refetchStaleSubfolders, useSubfolders } from './subfolders';

afterEach(() => vi.unstubAllGlobals());

function answerWith(status: number, body: unknown) {
  const route = vi.fn<Route>(() => Response.json(body, { status }));
  serve({ '*': route });
  return route;
}

function open(path: string) {
  const client = createQueryClient();
  const wrapper = ({ children }: { children: React.ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  );
  return renderHook(() => useSubfolders(path, true), { wrapper }).result;
}

test('a folder on an unplugged drive says so after one question', async () => {
  const route = answerWith(503, {
    error: { code: 'folders.sourceUnavailable', root: '/nas', state: 'missing' },
  });
  const query = open('/nas/a b');
  await waitFor(() => expect(query.current.error).toBeInstanceOf(SourceUnavailableError));
  expect(route.mock.calls.map(([, url]) => url.pathname + url.search)).toEqual([
    '/api/folders?path=%2Fnas%2Fa%20b&only=folders',
  ]);
});

test('a folder that is gone has no subfolders', async () => {
  answerWith(404, { error: { code: 'folders.notFound' } });
  const query = open('/gone');
  await waitFor(() => expect(query.current.data).toEqual([]));
});

test('after a move, the cached lists of the folders around it are read again', async () => {
  answerWith(200, { folders: [{ name: 'new', path: '/a/new' }] });
  const client = createQueryClient();
  client.setQueryData(['subfolders', '/A/'], []);
  client.setQueryData(['subfolders', '/other'], []);
  refetchStaleSubfolders(client, ['/a', '/never-opened']);
  await waitFor(() => expect(client.getQueryData(['subfolders', '/A/'])).toHaveLength(1));
  expect(client.getQueryData(['subfolders', '/other'])).toEqual([]);
  expect(client.getQueryData(['subfolders', '/never-opened'])).toBeUndefined();
});

test('forgets the listings below a changed folder and keeps its own', () => {
  const client = createQueryClient();
  for (const folder of ['/a', '/a/b', '/ab']) client.setQueryData(folderContentsKey(folder), {});
  dropNestedFolderContentsQueries(client, '/A/');
  const kept = client
    .getQueryCache()
    .getAll()
    .map(({ queryKey }) => queryKey[1]);
  expect(kept).toEqual(['/a', '/ab']);
});
