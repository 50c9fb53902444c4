/*
 * Drives the real `FolderTree` with DOM events against a fake server. Requests go to `answer`,
 * which logs them in `requests` and lists folders from `DISK`; tests change `settings` or
 * `losesMarks` to get other replies. `Tree` plays the parent that holds the selection and the open
 * folders, since the component keeps neither itself. Folder listings arrive asynchronously, so
 * rows are mostly awaited through `row`, and checks that something was not sent are made before
 * the confirming step.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { act, fireEvent, render, renderHook, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ReactElement, useState } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { WorkspaceListEntry } from '../../../../common/library/records';
import { refuse, serve } from '../../../../tests/page/serve';
import { createQueryClient } from '../../../lib/client/query-client';
import { notify } from '../../../lib/shell/toast';
import { initI18n } from '../../../lib/text/i18n';
import { unlockGridEdits, useGridEditLock } from '../../../lib/view/grid-edit-lock';
import { FILES_DRAG_TYPE } from '../grid/FileGrid';
import { answerQuestion } from '../state/questions';
import { FolderTree, type FolderTreeProps } from './FolderTree';

initI18n();

/**
 * Maps a folder to the names of its children; a path without an entry, such as `/lib/Trips/June`,
 * is listed as empty. The archive runs from `Job 0000` to `Job 2999`, far more rows than fit in
 * view.
 */
const DISK: Record<string, string[]> = {
  '/lib/Trips': ['May', 'June'],
  '/lib/Trips/May': ['Raw'],
  '/lib/Stick': ['Old'],
  '/lib/Stick/Old': ['Boxes'],
  '/lib/Archive': Array.from({ length: 3000 }, (_, at) => `Job ${String(at).padStart(4, '0')}`),
};

let settings: Record<string, string>;
/**
 * Read when the eligibility request arrives, so a test can switch it halfway through.
 */
let losesMarks: boolean;
/**
 * One array for the whole file, emptied in place through its length.
 */
const requests: { path: string; body: unknown }[] = [];

/**
 * Logs the request before choosing a reply, so routes without special treatment can be checked
 * too. Asking for `/lib/Trips` yields `/lib/Trips/May` and `/lib/Trips/June`. Writes get an empty
 * success and change nothing in `DISK`, so the tests look at what was sent, not at a changed
 * listing.
 */
function answer(body: object, { pathname, searchParams }: URL): Response {
  requests.push({ path: pathname, body });
  if (pathname === '/api/settings') return Response.json(settings);
  if (pathname === '/api/workspaces/retype-eligibility') return Response.json({ blocked: false, losesMarks });
  if (pathname !== '/api/folders') return Response.json({});
  const parent = searchParams.get('path') ?? '';
  const folders = (DISK[parent] ?? []).map((name) => ({ name, path: `${parent}/${name}` }));
  return Response.json({ files: [], folders, totalFiles: 0 });
}

beforeEach(() => {
  localStorage.clear();
  requests.length = 0;
  settings = { soloMode: 'false' };
  losesMarks = false;
  serve({ '*': answer });
  // The page of the tests has no layout; the list needs a height to know what is in view.
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600);
  // Keeps error toasts off the page and also records them, which the rename test relies on.
  vi.spyOn(notify, 'error').mockImplementation(() => {});
});

// The edit lock can be released from outside any component, so unmounting the tree is no
// substitute for doing it here. Without this a lock taken in one test could hold up the next.
afterEach(() => {
  unlockGridEdits();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * `more` is spread last, so it overrides the defaults of a reachable workspace. The id also serves
 * as the sort order.
 */
const workspace = (id: number, name: string, more: Partial<WorkspaceListEntry> = {}): WorkspaceListEntry => ({
  id,
  path: `/lib/${name}`,
  name,
  added_at: '',
  sort_order: id,
  availability: 'ok',
  accessible: true,
  ...more,
});

const WORKSPACES = [
  workspace(1, 'Trips'),
  workspace(2, 'Archive'),
  workspace(3, 'Stick', { availability: 'missing', accessible: false }),
];

/**
 * `start` only seeds the open folders at mount; passing another value on a later render changes
 * nothing. The remaining props are spread last, so a test can replace any default, even the
 * selection handlers.
 */
function Tree({ start = [], ...props }: Partial<FolderTreeProps> & { start?: string[] }): ReactElement {
  const [selectedPath, selectFolder] = useState<string | null>(null);
  const [expandedPaths, setExpandedPaths] = useState<ReadonlySet<string>>(new Set(start));
  const [expandedGroups, setExpandedGroups] = useState<FolderTreeProps['expandedGroups']>(
    new Set(['default']),
  );
  return (
    <FolderTree
      workspaces={WORKSPACES}
      selectedPath={selectedPath}
      onSelectFolder={selectFolder}
      expandedPaths={expandedPaths}
      onExpandedPathsChange={setExpandedPaths}
      expandedGroups={expandedGroups}
      onExpandedGroupsChange={setExpandedGroups}
      hiddenGroups={new Set()}
      onHiddenGroupsChange={() => {}}
      groupHeights={{}}
      onGroupHeightsChange={() => {}}
      activeTab="all"
      onActiveTabChange={() => {}}
      onRemoveWorkspace={() => {}}
      onAddWorkspace={() => {}}
      folderMove={{ startFolderMove: () => {}, movingFolder: false, reportDivergence: () => {} }}
      {...props}
    />
  );
}

/**
 * A new query client per call keeps folder listings cached by one test out of the next.
 */
function show(tree: ReactElement): void {
  render(<QueryClientProvider client={createQueryClient()}>{tree}</QueryClientProvider>);
}

/**
 * Matches the start of the accessible name, because a row's name may go on after the folder name.
 * The argument becomes part of a regular expression, so special characters in it would need
 * escaping.
 */
const row = (name: string) => screen.findByRole('treeitem', { name: new RegExp(`^${name}`) });
async function doubleClick(name: string): Promise<void> {
  // Looking for it again may take longer than a double click.
  const folder = await row(name);
  // `fireEvent` does not count clicks as a browser does, so `detail` carries the count: 1 for the
  // first click, 2 for the second.
  for (const detail of [1, 2]) fireEvent.click(folder, { detail });
}
/**
 * Gives selected and expanded, in that order. A null means the attribute is absent, which is how a
 * folder with nothing to open differs from a closed one with 'false'.
 */
const stateOf = (element: HTMLElement) =>
  ['aria-selected', 'aria-expanded'].map((name) => element.getAttribute(name));

it('opens a folder with the first click, leaves an open one open, and closes it once it is selected', async () => {
  show(<Tree />);
  fireEvent.click(await row('Trips'));
  fireEvent.click(await row('May'));
  await row('Raw');
  expect(stateOf(await row('May'))).toEqual(['true', 'true']);

  fireEvent.click(await row('June'));
  // Once it is known to hold nothing there is nothing to open.
  await waitFor(async () => expect(stateOf(await row('June'))).toEqual(['true', null]));
  // June is selected while May still stands open, so this click only moves the selection back.
  fireEvent.click(await row('May'));
  expect(stateOf(await row('May'))).toEqual(['true', 'true']);
  // May is now both selected and open, the one state in which a double click closes it; the next
  // one opens it again.
  await doubleClick('May');
  expect(stateOf(await row('May'))).toEqual(['true', 'false']);
  expect(screen.queryByText('Raw')).toBeNull();
  await doubleClick('May');
  expect(stateOf(await row('May'))).toEqual(['true', 'true']);
});

// The two pairs are selected and expanded for Archive, which is double-clicked, and for Trips
// above it. Both start open: normally Archive closes and Trips stays, in solo mode it is the other
// way round.
it.each([
  ['closes the open workspace that it chooses', 'false', ['true', 'false'], ['false', 'true']],
  ['leaves it open in solo mode, where others close above it', 'true', ['true', 'true'], ['false', 'false']],
])('a double click %s', async (_, soloMode, chosen, above) => {
  settings = { soloMode };
  show(<Tree start={['/lib/Trips', '/lib/Archive']} />);
  await row('Job 0003');
  // An earlier click may still hold back the rest of a double click.
  await new Promise((resolve) => setTimeout(resolve, 500));
  await doubleClick('Archive');
  expect(stateOf(await row('Archive'))).toEqual(chosen);
  expect(stateOf(await row('Trips'))).toEqual(above);
});

/**
 * June is listed as open although it is empty, so that its listing gets loaded and the row can
 * learn that it has no children.
 */
function WatchedTree(): ReactElement {
  const [marks, setMarks] = useState<string[]>([]);
  const watch = {
    marks,
    isWatching: false,
    // Replaces the list instead of adding to it, which is enough for a test that marks a single
    // folder.
    toggleWatchFolder: (path: string) => setMarks([path]),
    toggleWatchMode: async () => {},
    setWatchForFolders: () => {},
  };
  return <Tree start={['/lib/Trips', '/lib/Trips/June']} watch={watch} />;
}

it('leads the Tab key from a folder to the star that marks it for Auto', async () => {
  show(<WatchedTree />);
  const june = await row('June');
  // The key sequence counts on June being known as empty; before that, the right arrow could still
  // act on it as a folder that opens.
  await waitFor(() => expect(stateOf(june)).toEqual(['false', null]));
  act(() => june.focus());
  // Nothing lies below June that the arrow could lead to.
  await userEvent.keyboard('{Tab}{Shift>}{Tab}{/Shift}{ArrowRight}{Tab}{Enter}');
  // The button's name shows that Enter set the mark, and the focus check shows that the star kept
  // the focus when its label changed.
  expect(document.activeElement).toBe(within(june).getByRole('button', { name: 'Remove from watch list' }));
  // The stars of the other folders are passed by.
  await userEvent.tab();
  expect(screen.getByRole('tree').contains(document.activeElement)).toBe(false);
});

it('has only the rows in view in the page', async () => {
  show(<Tree start={['/lib/Archive']} />);
  await row('Job 0003');
  // The folder has 3000 children, but the mocked height is 600, so a count near the total would
  // mean that rows out of view are rendered as well.
  expect(screen.getAllByRole('treeitem').length).toBeLessThan(60);
});

it('says why a workspace shows nothing, and shows its folders once its drive is back', async () => {
  let isThere = false;
  const away = { code: 'folders.sourceUnavailable', root: '/lib/Stick', state: 'missing' };
  // `isThere` is read per request, so flipping it changes the next reply without serving anew.
  serve({ '*': (body, url) => (isThere ? answer(body, url) : refuse(503, away)) });
  const client = createQueryClient();
  const tree = (workspaces = WORKSPACES) => (
    <QueryClientProvider client={client}>
      <Tree start={['/lib/Stick']} workspaces={workspaces} />
    </QueryClientProvider>
  );
  const { rerender } = render(tree());
  expect((await screen.findByRole('alert')).textContent).toContain('NAS or drive is connected');
  // Waits until the failing request has settled. Otherwise it could still be under way when the
  // drive returns, and the success would not prove that the tree asked again.
  await waitFor(() => expect(client.isFetching()).toBe(0));
  // The changed workspace entry, now available and accessible, is what tells the tree that the
  // drive is back.
  const BACK = [workspace(3, 'Stick')];
  isThere = true;
  rerender(tree(BACK));
  await row('Old');

  // The second round fails one level deeper: `Old` is already listed, but its own children are
  // asked for while the drive is away. They too must load after the return.
  isThere = false;
  rerender(tree());
  fireEvent.click(await row('Old'));
  await waitFor(() => expect(client.isFetching()).toBe(0));
  isThere = true;
  rerender(tree(BACK));
  await row('Boxes');
});

it('does not rename a folder from under running work', async () => {
  const rename = async () => {
    fireEvent.contextMenu(await row('May'));
    fireEvent.click(await screen.findByRole('menuitem', { name: 'Rename' }));
  };
  // The working path is in lower case and lies two levels below May, so the rename is refused only
  // if the check ignores case and counts work deeper in the folder.
  show(<Tree start={['/lib/Trips']} processingPaths={new Set(['/lib/trips/may/raw/.submission'])} />);
  await rename();
  expect(notify.error).toHaveBeenCalledWith(expect.stringContaining('being processed or submitted'));
  expect(screen.queryByRole('dialog')).toBeNull();
});

it('offers an untyped folder all types, and asks before a type is taken away', async () => {
  // Gives May its type through the local cache before the tree mounts, because the fake server has
  // no flags to offer.
  localStorage.setItem(
    'microstock:folder-flags-cache',
    JSON.stringify({ '/lib/Trips/May': { editorial: true } }),
  );
  show(<Tree start={['/lib/Trips']} />);
  // The lookahead in the pattern leaves out the entry `Set Folder Type`, which opened the submenu
  // and is still on the page.
  const types = async (name: string) => {
    fireEvent.contextMenu(await row(name));
    fireEvent.click(await screen.findByRole('menuitem', { name: 'Set Folder Type' }));
    return screen.findAllByRole('menuitem', { name: /(Set|Unset) (?!Folder)/ });
  };
  expect(await types('June')).toHaveLength(4);
  // Closes June's menu first, so that its entries are not found together with May's.
  fireEvent.keyDown(screen.getAllByRole('menu')[0] as HTMLElement, { key: 'Escape' });

  const [unset] = await types('May');
  expect(unset?.textContent).toContain('Unset Editorial');
  fireEvent.click(unset as HTMLElement);
  const wrote = () => requests.some(({ path }) => path === '/api/folder-flags/set');
  const confirm = await screen.findByRole('button', { name: 'Unset' });
  // The question is on screen at this point, and nothing may have been written before it is
  // answered.
  expect(wrote()).toBe(false);
  fireEvent.click(confirm);
  await waitFor(() => expect(wrote()).toBe(true));
});

/**
 * The payload '1' is the id of Trips. Both events share one transfer object, as in a real drag,
 * and the drop lands on the header of the group.
 */
async function dropTripsOnCommercial(): Promise<void> {
  const getData = (type: string) => (type === 'application/x-workspace-reorder' ? '1' : '');
  const dataTransfer = { types: ['application/x-workspace-reorder'], getData, setData: () => {} };
  fireEvent.dragStart(await row('Trips'), { dataTransfer });
  fireEvent.drop(await row('COMMERCIAL'), { dataTransfer });
}

async function setJuneCommercial(): Promise<void> {
  fireEvent.contextMenu(await row('June'));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Set Folder Type' }));
  fireEvent.click(await screen.findByRole('menuitem', { name: /Set Commercial/ }));
}

it.each([
  ['/lib/Trips', dropTripsOnCommercial],
  ['/lib/Trips/June', setJuneCommercial],
])('asks before a new type for %s takes marks from single files, and only then', async (path, gesture) => {
  // Bodies of the flag writes since `requests` was last emptied.
  const written = () =>
    requests.filter((request) => request.path === '/api/folder-flags/set').map(({ body }) => body);
  const change = { path, flag: 'commercial', value: true };
  show(<Tree start={['/lib/Trips']} />);
  await gesture();
  // In the first pass no marks are at stake, so the write goes out without a question.
  await waitFor(() => expect(written()).toContainEqual(change));

  // Drops the write of the first pass, which would otherwise break the check below that nothing
  // was sent before the confirmation.
  requests.length = 0;
  losesMarks = true;
  await gesture();
  const confirm = await screen.findByRole('button', { name: 'Change to Commercial' });
  expect(screen.getByText(/ticked on single files/)).toBeTruthy();
  expect(written()).toEqual([]);
  fireEvent.click(confirm);
  await waitFor(() => expect(written()).toContainEqual(change));
});

async function renameMay(): Promise<void> {
  fireEvent.contextMenu(await row('May'));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Rename' }));
  const field = await screen.findByRole('textbox');
  fireEvent.change(field, { target: { value: 'Spring' } });
  fireEvent.click(screen.getByRole('button', { name: 'OK' }));
}

async function dropFileOnMay(): Promise<void> {
  // Stands in for a file dragged from the grid: the data is a JSON list of objects with a path,
  // offered under the grid's own drag type only.
  const getData = (type: string) => (type === FILES_DRAG_TYPE ? '[{"path":"/lib/Trips/a.jpg"}]' : '');
  fireEvent.drop(await row('May'), { dataTransfer: { types: [FILES_DRAG_TYPE], getData } });
}

it.each([
  ['/api/folders/rename', renameMay],
  ['/api/files/move', dropFileOnMay],
])('takes no files from under an open edit before the user agrees: %s', async (route, gesture) => {
  const wasSent = () => requests.some(({ path }) => path === route);
  show(<Tree start={['/lib/Trips']} />);
  // Takes the lock through its hook, outside the tree, as an edit open elsewhere on the screen
  // would.
  act(renderHook(useGridEditLock).result.current.lock);
  await gesture();
  // A timeout without a delay lets pending promises run first, so a request sent too early would
  // already be in the log.
  await act(() => new Promise((resolve) => setTimeout(resolve)));
  expect(wasSent()).toBe(false);
  // Answers the waiting question directly, since no dialog for it is rendered beside the tree
  // here.
  act(() => answerQuestion(true));
  await waitFor(() => expect(wasSent()).toBe(true));
});
