import { act, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { refuse, serve } from '../../../../tests/page/serve';
import { fileAt, inPage, listingOf } from '../../../../tests/page/test-page';
import { SourceUnavailableError } from '../../files/sources';
import { isFolderNotFoundError, useFolderContents } from './folder-contents';
import { useFolderStatusRefetch } from './folder-refresh';

const AWAY = { code: 'folders.sourceUnavailable', root: '/nas', state: 'missing' };
let answer: () => Response | object;
let asked: string[];

beforeEach(() => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  asked = serve({ 'GET /api/folders': () => answer() });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const openFolder = (folder: string) => inPage().render(useFolderContents, folder);

it('a drive that goes away takes the listing with it, and brings it back', async () => {
  answer = () => listingOf(fileAt('/nas/a.jpg'));
  const { result } = openFolder('/nas');
  await waitFor(() => expect(result.current.data?.files).toHaveLength(1));

  answer = () => refuse(503, AWAY);
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(result.current).toMatchObject({ status: 'error', isLoading: false });
  expect(result.current.error).toBeInstanceOf(SourceUnavailableError);
  expect(result.current.data).toBeUndefined();

  answer = () => listingOf(fileAt('/nas/a.jpg'));
  const lookedBefore = asked.length;
  await act(() => vi.advanceTimersByTimeAsync(29_000));
  expect(asked).toHaveLength(lookedBefore);
  await act(() => vi.advanceTimersByTimeAsync(1500));
  expect(result.current).toMatchObject({ status: 'success', error: null });
});

it('the notice of an absent drive stays while somebody looks again, but not for another folder', async () => {
  answer = () => refuse(503, AWAY);
  const { result, rerender } = openFolder('/nas');
  await waitFor(() => expect(result.current.error).toBeInstanceOf(SourceUnavailableError));

  answer = () => new Promise(() => {});
  act(() => void result.current.refetch());
  await act(() => vi.advanceTimersByTimeAsync(100));
  expect(result.current.error).toBeInstanceOf(SourceUnavailableError);

  rerender('/disk');
  expect(result.current).toMatchObject({ error: null, isLoading: true });
});

it('a folder that is gone is not asked for again', async () => {
  answer = () => refuse(404, { code: 'folders.notFound' });
  const { result } = openFolder('/gone');
  await waitFor(() => expect(isFolderNotFoundError(result.current.error)).toBe(true));
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(asked).toHaveLength(1);
});

it('a window that nobody sees asks once a minute', async () => {
  const isHidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  answer = () => listingOf(fileAt('/p/a.jpg'));
  inPage().render((folder: string) => {
    useFolderStatusRefetch(folder);
    return useFolderContents(folder);
  }, '/p');
  await act(() => vi.advanceTimersByTimeAsync(59_000));
  expect(asked).toHaveLength(1);
  await act(() => vi.advanceTimersByTimeAsync(2000));
  expect(asked).toHaveLength(2);

  isHidden.mockRestore();
  document.dispatchEvent(new Event('visibilitychange'));
  await act(() => vi.advanceTimersByTimeAsync(100));
  expect(asked).toHaveLength(3);
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(asked).toHaveLength(4);
});

it('after any other failure the last listing stays on screen', async () => {
  answer = () => listingOf(fileAt('/p/a.jpg'));
  const { result } = openFolder('/p');
  await waitFor(() => expect(result.current.isLoading).toBe(false));
  answer = () => refuse(404, 'Folder not found');
  await act(() => vi.advanceTimersByTimeAsync(15_000));
  expect(result.current.error?.message).toBe('Failed to load folder: Folder not found');
  expect(result.current.data?.files).toHaveLength(1);
});

it('the tree gets the folders that only the listing has met, unless it knows newer ones', async () => {
  const folders = ['a', 'b'].map((name) => ({ name, path: `/nas/${name}` }));
  const { client, render } = inPage();
  const inTree = () => client.getQueryData(['subfolders', '/nas']);
  client.setQueryData(['subfolders', '/nas'], []);
  await vi.advanceTimersByTimeAsync(1);
  answer = () => ({ ...listingOf(fileAt('/nas/a.jpg')), folders });
  const { result } = render(useFolderContents, '/nas');
  await waitFor(() => expect(inTree()).toEqual(folders));

  // It was asked for before the last folder was made.
  let send = (_: object) => {};
  answer = () => new Promise((resolve) => (send = resolve));
  const late = act(() => result.current.refetch());
  await vi.advanceTimersByTimeAsync(1);
  const newer = [...folders, { name: 'c', path: '/nas/c' }];
  client.setQueryData(['subfolders', '/nas'], newer);
  send({ ...listingOf(fileAt('/nas/a.jpg')), folders });
  await late;
  expect(inTree()).toEqual(newer);
});

it('an answer that is on screen already is not sent again', async () => {
  const requests: unknown[] = [];
  serve({
    'GET /api/folders': (_body, _url, { headers, cache }) => {
      const tag = new Headers(headers).get('If-None-Match');
      requests.push([tag, cache]);
      if (tag) return new Response(null, { status: 304 });
      return Response.json(listingOf(fileAt('/p/a.jpg')), { headers: { ETag: '"one"' } });
    },
  });
  const { result } = openFolder('/first');
  await waitFor(() => expect(result.current.data).toBeDefined());
  const { data } = result.current;
  await act(() => vi.advanceTimersByTimeAsync(5100));
  // Only the first answer is for the browser to keep.
  expect(requests).toEqual([
    [null, 'default'],
    ['"one"', 'no-store'],
  ]);
  expect(result.current).toMatchObject({ status: 'success' });
  expect(result.current.data).toBe(data);
});
