import { fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { WorkspaceListEntry } from '../../../../../common/library/records';
import { serve } from '../../../../../tests/page/serve';
import { inPage } from '../../../../../tests/page/test-page';
import { MoveToFolderPicker } from './MoveToFolderPicker';

afterEach(() => vi.unstubAllGlobals());

it('leads from folder to folder by the arrows, and into them', async () => {
  serve({
    'GET /api/folders': (_, url) => ({
      folders: url.searchParams.get('path') === '/a' ? [{ name: 'deep', path: '/a/deep' }] : [],
    }),
  });
  const workspaces = ['a', 'b'].map((name) => ({ name, path: `/${name}` }) as WorkspaceListEntry);
  const onSelect = vi.fn();
  render(<MoveToFolderPicker open workspaces={workspaces} onClose={vi.fn()} onSelect={onSelect} />, {
    wrapper: inPage().wrapper,
  });
  const press = (key: string) => fireEvent.keyDown(document.activeElement!, { key });

  screen.getByRole('treeitem', { name: 'a' }).focus();
  press('ArrowRight');
  await screen.findByRole('treeitem', { name: 'deep' });
  press('ArrowDown');
  press('ArrowDown');
  expect(document.activeElement?.textContent).toBe('b');
  press('ArrowUp');
  press('Enter');
  fireEvent.click(screen.getByRole('button', { name: 'Move to…' }));
  expect(onSelect).toHaveBeenCalledExactlyOnceWith('/a/deep');
});
