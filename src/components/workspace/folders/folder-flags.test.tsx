import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ContentTypeGroup, FolderFlags } from '../../../../common/library/records';
import { serve } from '../../../../tests/page/serve';
import { readFolderFlagsCache } from '../../../lib/folders/folder-flags';
import { notify } from '../../../lib/shell/toast';
import { initI18n } from '../../../lib/text/i18n';
import { type RetypeMode, useFolderFlags, useRetypeFolder } from './folder-flags';

initI18n();

const UNTYPED: FolderFlags = { commercial: false, editorial: false, aiGenerated: false, illustration: false };
const EDITORIAL = { ...UNTYPED, editorial: true };

let answer: (path: string, body: unknown) => Response | Promise<Response>;

beforeEach(() => {
  localStorage.clear();
  vi.spyOn(notify, 'error').mockImplementation(() => {});
  serve({ '*': (body, url) => answer(url.pathname, body) });
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function wrapper({ children }: { children: ReactNode }) {
  return <QueryClientProvider client={new QueryClient()}>{children}</QueryClientProvider>;
}

it('knows at once what the last visit knew, and adds what the server answers', async () => {
  localStorage.setItem(
    'microstock:folder-flags-cache',
    JSON.stringify({ '/a': EDITORIAL, '/gone': EDITORIAL }),
  );
  let respond = (_response: Response) => {};
  answer = () => new Promise((resolve) => (respond = resolve));
  const paths = ['/b', '/a'];
  const { result } = renderHook(() => useFolderFlags(paths), { wrapper });
  expect(result.current).toMatchObject({ data: { '/a': EDITORIAL }, isLoading: true });

  await act(async () => respond(Response.json({ '/a': UNTYPED, '/b': EDITORIAL })));
  const known = { '/a': UNTYPED, '/b': EDITORIAL, '/gone': EDITORIAL };
  await waitFor(() => expect(result.current).toEqual({ data: known, isLoading: false }));
  await waitFor(() => expect(readFolderFlagsCache()).toEqual(known));
});

const CLEAR_ALL = { path: '/a', flag: 'default', value: true };
const BLOCKED = /while a submission is in progress/;
const FAILED = /may be left as Default/;

it.each<[string, ContentTypeGroup, RetypeMode, object, string | null, object[], RegExp | null]>([
  [
    'clears, then sets',
    'ai',
    'recursive',
    {},
    null,
    [CLEAR_ALL, { path: '/a', flag: 'ai-generated', value: true }],
    null,
  ],
  [
    'clears the workspace alone',
    'default',
    'root-only',
    {},
    null,
    [{ ...CLEAR_ALL, recursive: false }],
    null,
  ],
  ['writes nothing while a submission runs', 'ai', 'recursive', { blocked: true }, null, [], BLOCKED],
  ['stops at a failure and says so', 'ai', 'recursive', {}, 'default', [CLEAR_ALL], FAILED],
])('retyping a workspace %s', async (_case, group, mode, verdict, failingFlag, expected, notice) => {
  const writes: unknown[] = [];
  answer = (path, body) => {
    if (path.startsWith('/api/workspaces/retype-eligibility')) return Response.json(verdict);
    writes.push(body);
    const fails = (body as { flag: string }).flag === failingFlag;
    return Response.json(fails ? { error: 'no' } : {}, { status: fails ? 500 : 200 });
  };
  const { result } = renderHook(useRetypeFolder, { wrapper });
  await act(() => result.current('/a', group, mode));
  expect(writes).toEqual(expected);
  if (notice) expect(notify.error).toHaveBeenCalledWith(expect.stringMatching(notice));
  else expect(notify.error).not.toHaveBeenCalled();
});
