import { act, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { refuse, serve } from '../../../tests/page/serve';
import { inPage } from '../../../tests/page/test-page';
import { useWorkspaces } from './workspaces';

const OLD_LIST = 'microstock-workspaces';
let paths: string[];
let refusal: Response | null;

beforeEach(() => {
  localStorage.clear();
  paths = ['/a', '/b', '/c'];
  refusal = null;
  serve({
    'GET /api/workspaces': () => paths.map((path, id) => ({ id, path })),
    'POST /api/workspaces': ({ path }) => {
      if (refusal) return refusal;
      paths.push(String(path));
      return { path };
    },
    'PATCH /api/workspaces/reorder': () => refusal ?? { ok: true },
  });
});

afterEach(() => vi.unstubAllGlobals());

async function openWorkspaces() {
  const { result } = inPage().render(useWorkspaces);
  await waitFor(() => expect(result.current.workspaces).not.toEqual([]));
  return { result, shown: () => result.current.workspaces.map(({ path }) => path) };
}

it.each([
  ['added', null, { ok: true }],
  ['there already', () => refuse(409, 'x'), { ok: false, error: 'Workspace already exists' }],
  [
    'in one of another content type',
    () => Response.json({ conflictPath: '/photos', conflictGroup: 'editorial' }, { status: 409 }),
    { ok: false, error: expect.stringContaining('"photos" (Editorial)') },
  ],
  ['refused', () => refuse(500, 'x'), { ok: false, error: 'Failed to add workspace' }],
  [
    'not heard',
    () => {
      throw new TypeError();
    },
    { ok: false, error: expect.stringContaining('Network') },
  ],
])('a folder that is %s', async (_case, answer, outcome) => {
  const { result, shown } = await openWorkspaces();
  if (answer) serve({ 'POST /api/workspaces': answer });
  await act(async () => expect(await result.current.addWorkspace('/new')).toEqual(outcome));
  await waitFor(() => expect(shown().includes('/new')).toBe(outcome.ok));
});

it('a new order shows at once, and goes when the server refuses it', async () => {
  const { result, shown } = await openWorkspaces();
  await act(() => result.current.reorderWorkspaces([2, 0, 1]));
  await waitFor(() => expect(shown()).toEqual(['/c', '/a', '/b']));
  refusal = refuse(500, 'x');
  await act(() => result.current.reorderWorkspaces([1, 0, 2]));
  await waitFor(() => expect(shown()).toEqual(['/a', '/b', '/c']));
});

it.each([
  ['handed over', '["/old"]', null, ['/a', '/b', '/c', '/old'], null],
  ['kept while the server fails', '["/old"]', () => refuse(500, 'x'), ['/a', '/b', '/c'], '["/old"]'],
  ['kept when it is damaged', '["/old"', null, ['/a', '/b', '/c'], '["/old"'],
])('a list from an older version is %s', async (_case, stored, answer, expected, left) => {
  localStorage.setItem(OLD_LIST, stored);
  refusal = answer?.() ?? null;
  const { shown } = await openWorkspaces();
  expect(shown()).toEqual(expected);
  expect(localStorage.getItem(OLD_LIST)).toBe(left);
});
