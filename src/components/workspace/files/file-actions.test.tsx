/*
 * Drives `useFileActions` through a small host component, with real dialogs on the page and the
 * network answered from a table. Before each test the answers and the request log are emptied,
 * three files go into the shared screen state and the host is rendered, which hands its actions
 * out through module variables. The tests call an action, answer its dialog where there is one,
 * and check the requests sent, the screen state or the words on the page.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { act, screen as page, render, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ReactElement } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serve } from '../../../../tests/page/serve';
import { serveEvents } from '../../../../tests/page/server-events';
import { createQueryClient } from '../../../lib/client/query-client';
import { initI18n } from '../../../lib/text/i18n';
import { unlockGridEdits, useGridEditLock } from '../../../lib/view/grid-edit-lock';
import { discardEditsOf } from '../../../processing/edits/pending-edits';
import { AppToaster } from '../../shell/AppToaster';
import type { GridFile } from '../lists/grid-file';
import { screen } from '../state/screen-state';
import { type FileActions, useFileActions } from './file-actions';

// Spying leaves the real functions at work and only records their calls, which lets a test check
// what `discardEditsOf` was given.
vi.mock('../../../processing/edits/pending-edits', { spy: true });

// Must run before anything is rendered, as the tests find dialogs and buttons by their English
// words.
initI18n();

/**
 * Two photos and a video, told apart by the ending: c.mov becomes a video. The cast also promises
 * exactly three entries, so none of the names can be undefined for the compiler.
 */
const [A, B, C] = ['a.jpg', 'b.jpg', 'c.mov'].map((name) => ({
  name,
  path: `/photos/${name}`,
  mediaType: name.endsWith('.mov') ? 'video' : 'photo',
})) as [GridFile, GridFile, GridFile];

/**
 * What the server says for each path. A number is sent as an HTTP status with an empty body, an
 * object as JSON, and a path without an entry gets an empty object.
 */
let answers: Record<string, object | number>;
let requests: [path: string, body: unknown][];
let fileActions: FileActions;
let lockEdits: () => void;
/**
 * Answers false, so that no action in these tests is held back by a drive that is away.
 */
const blockAction = vi.fn(() => false);
const moveFiles = vi.fn();

beforeEach(() => {
  answers = {};
  requests = [];
  serve({
    '*': (body, { pathname: path }, init) => {
      // Calls without a body and reports to the client log are left out, which lets the tests
      // compare the whole list exactly.
      if (init.body && path !== '/api/client-log') requests.push([path, body]);
      const answer = answers[path] ?? {};
      return typeof answer === 'number' ? new Response('', { status: answer }) : Response.json(answer);
    },
  });
  // The screen state lives outside the rendered page and outlasts a test, so the selection and the
  // active file have to be put back by hand.
  screen.set({ shownFiles: [A, B, C], selection: new Set(), activeFile: null, selectedFolder: '/photos' });
  render(
    <QueryClientProvider client={createQueryClient()}>
      <Host />
      <AppToaster />
    </QueryClientProvider>,
  );
});

afterEach(() => {
  vi.unstubAllGlobals();
  // The lock outlasts the page too. Left in place, it would make the next test's actions stop at a
  // question.
  unlockGridEdits();
});

/**
 * Hooks work only inside a component, so this one calls them and puts the results into module
 * variables, where the tests can reach them. It also renders the dialogs, without which no
 * question would appear.
 */
function Host(): ReactElement {
  const nothing = () => {};
  const actions = useFileActions({
    blockAction,
    moveFiles,
    pasteFiles: nothing,
    refreshFolder: nothing,
    forceRescanFolder: nothing,
    onRenamed: nothing,
  });
  fileActions = actions.fileActions;
  lockEdits = useGridEditLock().lock;
  return <>{actions.dialogs}</>;
}

/**
 * The selection holds paths, not file objects, and each call replaces the one before.
 */
const select = (...files: GridFile[]) => screen.set({ selection: new Set(files.map(({ path }) => path)) });

test('an action covers the selection when its file is part of it, else the file alone', () => {
  select(A, B);
  fileActions.handleContextAction('copy', B);
  expect(screen.get().copiedFiles).toEqual([A.path, B.path]);
  fileActions.handleContextAction('copy', C);
  expect(screen.get().copiedFiles).toEqual([C.path]);
  // Only the file that was clicked opens.
  fileActions.handleContextAction('open-app', B);
  // The exact list also shows that the two copies sent nothing: they changed only the screen
  // state.
  expect(requests).toEqual([['/api/files/open', { path: B.path }]]);
});

test('says why a folder could not be opened', async () => {
  // The body of this answer is empty, so the message has nothing to show but the status itself.
  answers['/api/open-in-explorer'] = 500;
  fileActions.handleContextAction('open-explorer', A);
  await page.findByText('HTTP 500');
  expect(requests).toEqual([['/api/open-in-explorer', { path: A.path, select: true }]]);
});

test('looking at properties does not end an edit of several files; anything else asks first', async () => {
  // Stands for an edit of several files that is still open. From here on `confirmExitEdit` has to
  // ask before it lets an action through.
  lockEdits();
  fileActions.handleContextAction('move-to', A);
  expect(moveFiles).not.toHaveBeenCalled();
  expect(screen.get().question).not.toBeNull();
  // Taken away by hand, so that the last check can tell that looking at properties raised no
  // question of its own.
  screen.set({ question: null });
  fileActions.handleContextAction('properties', A);
  await page.findByRole('dialog', { name: A.name });
  expect(screen.get().question).toBeNull();
});

test('deleting asks, forgets what is gone and tells what is not', async () => {
  select(A, B);
  screen.set({ activeFile: A });
  fileActions.deleteSelection();
  const question = await page.findByRole('alertdialog', { name: 'Delete 2 files?' });
  // Neither file was submitted, so the sentence about what agencies keep must be missing.
  expect(question.textContent).not.toContain('Agencies');
  // A hasty Enter deletes nothing.
  await userEvent.keyboard('{Enter}');
  await waitFor(() => expect(page.queryByRole('alertdialog')).toBeNull());
  // Enter fell on Cancel because of `defaultToCancel`. The answer was no, and `deleteFiles`
  // returned before it sent anything.
  expect(requests).toEqual([]);

  // A mixed outcome: a.jpg is gone and b.jpg is refused. The checks below need both halves in one
  // answer.
  answers['/api/files/delete'] = { deleted: [A.path], errors: [{ file: B.path, error: 'in use' }] };
  fileActions.deleteSelection();
  await userEvent.click(await page.findByRole('button', { name: 'Delete' }));
  await page.findByText(/b\.jpg: in use/);
  expect(requests).toEqual([['/api/files/delete', { files: [A.path, B.path] }]]);
  // Only the deleted file leaves the selection. The one that failed stays selected, ready for
  // another try.
  expect([...screen.get().selection]).toEqual([B.path]);
  expect(discardEditsOf).toHaveBeenCalledExactlyOnceWith([A.path]);
  // The active file was the deleted one, so the file that is left takes its place.
  expect(screen.get().activeFile).toBe(B);
});

// Two ways to lose track of a file: an event that names it, and a gap in the events during which
// such news may have been missed.
test.each<[string, (events: ReturnType<typeof serveEvents>) => unknown]>([
  [
    'another page renames one of its files',
    ({ tell }) => tell('status', { type: 'files:left', paths: [B.path] }),
  ],
  ['one may have done so while this page was asleep', ({ breakOff, connect }) => [breakOff(), connect()]],
])('the question goes when %s, since the next file may get the name', async (_, happen) => {
  const events = serveEvents();
  select(A, B);
  fileActions.deleteSelection();
  await page.findByRole('alertdialog', { name: 'Delete 2 files?' });
  // The event changes React state from outside, so `act` is needed to let the update finish before
  // the page is checked.
  act(() => void happen(events));
  await waitFor(() => expect(page.queryByRole('alertdialog')).toBeNull());
  // The question went away with the answer no, so nothing was deleted.
  expect(requests).toEqual([]);
});

test('the menu of a file that is not selected deletes that file alone', async () => {
  answers['/api/files/delete'] = { deleted: [C.path], errors: [] };
  select(A, B);
  // This file lies outside the selection of a.jpg and b.jpg, so it is the only target. Its Getty
  // status counts as submitted, which adds the sentence about agencies to the dialog.
  fileActions.handleContextAction('delete', { ...C, gettyStatus: 3 });
  await page.findByText(/^The file is deleted.* Agencies keep what was submitted\.$/);
  await userEvent.click(page.getByRole('button', { name: 'Delete' }));
  await waitFor(() => expect(requests).toEqual([['/api/files/delete', { files: [C.path] }]]));
});

test('renaming by a rule sends what the preview shows, and stays as it was when a file fails', async () => {
  const user = userEvent.setup();
  answers['/api/files/rename'] = {
    renamed: [{ oldPath: A.path, newPath: '/photos/x' }],
    errors: [{ oldPath: B.path, error: 'taken' }],
  };
  fileActions.renameFiles([A, B]);
  const dialog = await page.findByRole('dialog', { name: 'Rename 2 Files' });
  await user.click(within(dialog).getByRole('radio', { name: 'Random String' }));
  // Remembers the random names on offer, since both the request and the preview after the failure
  // must match them.
  const shown = within(dialog)
    .getAllByTitle(/^[a-z0-9]{8}\.jpg$/)
    .map(({ title }) => title);
  await user.keyboard('{Enter}');
  await page.findByText('b.jpg: taken');
  expect(requests).toEqual([
    [
      '/api/files/rename',
      {
        renames: [
          { oldPath: A.path, newName: shown[0] },
          { oldPath: B.path, newName: shown[1] },
        ],
      },
    ],
  ]);
  // The names must not be drawn anew after a failure, or the user would send something other than
  // what was on screen before.
  const offered = within(dialog).getAllByTitle(/^[a-z0-9]{8}\.jpg$/);
  expect(offered.map(({ title }) => title)).toEqual(shown);
});

test('the dialog cannot be closed over a renaming that goes on', async () => {
  const user = userEvent.setup();
  // Filled in once the request arrives. Until the test calls it, the renaming stays under way.
  let finish = () => {};
  serve({
    'POST /api/files/rename': () =>
      new Promise((resolve) => {
        finish = () => resolve({ renamed: [{ oldPath: A.path, newPath: '/photos/x.jpg' }], errors: [] });
      }),
  });
  fileActions.renameFiles([A]);
  const dialog = await page.findByRole('dialog', { name: 'Rename File' });
  await user.keyboard('x{Enter}');
  await within(dialog).findByRole('button', { name: 'Renaming…' });
  expect(within(dialog).getByRole('button', { name: 'Cancel' })).toHaveProperty('disabled', true);
  expect(within(dialog).queryByRole('button', { name: 'Close' })).toBeNull();
  await user.keyboard('{Escape}');
  // `getByRole` throws when it finds nothing, so this line is itself the check that Escape left
  // the dialog open.
  page.getByRole('dialog', { name: 'Rename File' });
  finish();
  await waitFor(() => expect(page.queryByRole('dialog')).toBeNull());
});

test('muting leaves photos alone and lists the videos that failed', async () => {
  // With only a photo among the targets there is nothing to mute, and no dialog may open.
  fileActions.handleContextAction('mute-video', A);
  expect(page.queryByRole('dialog')).toBeNull();
  answers['/api/files/mute-video'] = { results: [{ file: 'c.mov', ok: false, error: 'file_in_use' }] };
  select(A, C);
  fileActions.handleContextAction('mute-video', C);
  await userEvent.click(await page.findByRole('button', { name: 'Confirm' }));
  await page.findByText(/used by another program|in use by another program/);
  // The photo was selected as well, but only the path of the video is sent.
  expect(requests).toEqual([['/api/files/mute-video', { paths: [C.path], replaceOriginal: false }]]);
});
