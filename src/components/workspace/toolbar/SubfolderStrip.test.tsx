import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type Route, serve } from '../../../../tests/page/serve';
import { folderContentsKey } from '../../../lib/client/queries';
import { notify } from '../../../lib/shell/toast';
import { initI18n } from '../../../lib/text/i18n';
import { SubfolderStrip, type SubfolderStripProps } from './SubfolderStrip';

initI18n();

const post = vi.fn<Route>();

beforeEach(() => {
  localStorage.clear();
  post.mockReset();
  serve({ '*': post });
  vi.spyOn(notify, 'error').mockImplementation(() => {});
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function renderStrip(more: Partial<SubfolderStripProps> = {}) {
  const client = new QueryClient();
  const onNavigate = vi.fn();
  const strip = (props: Partial<SubfolderStripProps>) => (
    <QueryClientProvider client={client}>
      <SubfolderStrip
        subfolders={[{ name: 'Raw', path: '/photos/Trip/Raw' }]}
        folderFlagsMap={{}}
        flagColors={{ default: '', commercial: '', editorial: '', aiGenerated: '', illustration: '' }}
        parentPath="/photos"
        selectedFolder="/photos/Trip"
        onNavigate={onNavigate}
        {...more}
        {...props}
      />
    </QueryClientProvider>
  );
  const { rerender } = render(strip({}));
  return { client, onNavigate, change: (props: Partial<SubfolderStripProps>) => rerender(strip(props)) };
}

const button = (name: string | RegExp) => screen.getByRole('button', { name });
const field = () => screen.queryByPlaceholderText('Folder name');

it('makes a folder, and keeps the name when that is refused', async () => {
  const user = userEvent.setup();
  const { client } = renderStrip();
  const invalidated = vi.spyOn(client, 'invalidateQueries');
  await user.click(button('new folder'));
  await user.keyboard('   {Enter}');
  expect(post).not.toHaveBeenCalled();

  post.mockResolvedValueOnce(Response.json({ error: { code: 'folders.alreadyExists' } }, { status: 409 }));
  await user.keyboard('Best{Enter}');
  await waitFor(() => expect(notify.error).toHaveBeenCalledWith('A folder with this name already exists'));
  expect(field()).toHaveProperty('value', '   Best');

  post.mockResolvedValueOnce(Response.json({ path: '/photos/Trip/Best of', name: 'Best of' }));
  await user.keyboard(' of{Enter}');
  await waitFor(() => expect(field()).toBeNull());
  expect(post.mock.lastCall?.[0]).toEqual({
    parent: '/photos/Trip',
    name: 'Best of',
  });
  expect(invalidated).toHaveBeenCalledWith({ queryKey: folderContentsKey('/photos/Trip') });
});

it('gives up naming on Escape, which the page does not hear, and in another folder', async () => {
  const user = userEvent.setup();
  const { change } = renderStrip();
  const onPageKey = vi.fn();
  window.addEventListener('keydown', onPageKey);
  await user.click(button('new folder'));
  // It closes the input method's list.
  fireEvent.keyDown(field()!, { key: 'Escape', isComposing: true });
  expect(field()).not.toBeNull();
  onPageKey.mockClear();
  await user.keyboard('{Escape}');
  window.removeEventListener('keydown', onPageKey);
  expect(onPageKey).not.toHaveBeenCalled();
  expect(field()).toBeNull();

  await user.click(button('new folder'));
  change({ selectedFolder: '/photos/Other' });
  expect(field()).toBeNull();
});

it('stays folded for every folder, but never where it is all there is', async () => {
  const user = userEvent.setup();
  const { onNavigate, change } = renderStrip({ collapsible: true });
  await user.click(button('Raw'));
  await user.click(button('Go up'));
  expect(onNavigate.mock.calls).toEqual([['/photos/Trip/Raw'], ['/photos']]);
  await user.click(button(/Subfolders/));
  expect(screen.queryByRole('button', { name: 'Raw' })).toBeNull();
  expect(localStorage.getItem('cvo:subfolder-strip-collapsed')).toBe('1');

  change({ collapsible: false, parentPath: null });
  expect(button('Raw')).toBeTruthy();
  expect(screen.queryByRole('button', { name: 'Go up' })).toBeNull();
});
