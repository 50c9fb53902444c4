import { act, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ReactElement } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { refuse, serve } from '../../../../tests/page/serve';
import { inPage } from '../../../../tests/page/test-page';
import { useAddWorkspaceFolder } from './add-workspace-folder';

const added: unknown[] = [];
const onSuccess = vi.fn();

beforeEach(() => {
  added.length = 0;
  const folders = (path: string) => [{ name: 'Photos', path: `${path}/Photos` }];
  serve({
    'GET /api/pick-folder': () => ({ path: null }),
    'GET /api/browse': (_body, url) => {
      const path = url.searchParams.get('path') ?? '/home';
      if (path.endsWith('Photos/Photos')) return refuse(500, { code: 'folders.browseFailed' });
      return { current: path, parent: path === '/home' ? '/' : '/home', folders: folders(path) };
    },
    'POST /api/workspaces': (body) => {
      added.push(body);
      return body;
    },
  });
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

function AddFolder(): ReactElement {
  const { addFolder, browserDialog, scanDialog } = useAddWorkspaceFolder({ onSuccess });
  return (
    <>
      <button type="button" onClick={() => void addFolder('ai')}>
        Add
      </button>
      {browserDialog}
      {scanDialog}
    </>
  );
}

const press = (name: string | RegExp) => userEvent.click(screen.getByRole('button', { name }));

it.each([
  ['a folder', '/photos', [{ path: '/photos', groupId: 'ai' }]],
  ['nothing', null, []],
])("%s chosen in the system's own dialog needs no other", async (_case, path, expected) => {
  vi.stubGlobal('desktopAPI', { pickFolder: async () => path });
  render(<AddFolder />, { wrapper: inPage().wrapper });
  await press('Add');
  await act(async () => {});
  expect(added).toEqual(expected);
  expect(screen.queryByText('Select Folder')).toBeNull();
});

it('without such a dialog the folder is looked for on the page, added and read', async () => {
  render(<AddFolder />, { wrapper: inPage().wrapper });
  await press('Add');
  const folder = await screen.findByRole('button', { name: 'Photos' });
  await userEvent.dblClick(folder);
  await screen.findByText('/home/Photos');
  await userEvent.dblClick(await screen.findByRole('button', { name: 'Photos' }));
  expect((await screen.findByRole('alert')).textContent).toBe('Failed to read folder');

  await press(/Go up/);
  await press(await screen.findByText('/home/Photos').then(() => 'Select Folder'));
  await waitFor(() => expect(added).toEqual([{ path: '/home/Photos', groupId: 'ai' }]));
  await waitFor(() => expect(onSuccess).toHaveBeenCalledWith('/home/Photos', 'ai'));
  // This server does not know how to read folders.
  expect((await screen.findByRole('alert')).textContent).toBe('Scan failed');
});
