import { act, cleanup, render, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type Route, refuse, serve } from '../../../tests/page/serve';
import { fileAt, inPage, listingOf } from '../../../tests/page/test-page';
import { App } from '../../App';
import { folderContentsKey } from '../../lib/client/queries';
import { folderProcessingMarkers } from '../../lib/folders/processing-marks';
import type { ProcessingTask } from '../../processing/tasks/task';
import { taskStore } from '../../processing/tasks/task-store';
import { useProcessingPaths } from '../../processing/tasks/use-tasks';
import { askForHints, generateWithHints, hints } from '../ai/entry-points';
import { openLeftTab } from '../workspace/library/search-tab';
import { openFolder } from '../workspace/state/navigation';
import { screen, startState } from '../workspace/state/screen-state';
import { getFilesInView, getTargetFiles, selectAnew } from '../workspace/state/selection';

let names: string[];

beforeEach(() => {
  localStorage.clear();
  names = ['a.jpg'];
  screen.set({ ...startState(), selectedFolder: '/p', sortField: 'name', sortDirection: 'asc' });
  serve({
    'GET /api/settings': () => ({}),
    'GET /api/workspaces': () => [],
    'GET /api/folders': () =>
      listingOf(...names.map((name) => fileAt(`/p/${name}`, { metadataComplete: false }))),
    'GET /api/folder-data': (_, { searchParams }) => ({ keywords: `of ${searchParams.get('path')}` }),
  });
});

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  taskStore.set({ tasks: [] });
  hints.set({ request: null });
});

/** What can be selected, and what the buttons act on without a selection. The screen's parts load at first use. */
const untilInView = (paths: string[]) =>
  waitFor(() => expect(screen.get().shownFiles?.map(({ path }) => path)).toEqual(paths));

it('acts on the results while they are shown, and on no file behind the releases', async () => {
  const { client } = inPage();
  const page = render(<App queryClient={client} />);
  const canDescribe = async (count: number) => {
    const button = await page.findByText(`Generate metadata (${count})`);
    expect(button.matches(':disabled')).toBe(count === 0);
  };
  await untilInView(['/p/a.jpg']);
  await canDescribe(1);
  act(() => openLeftTab('search'));
  expect(screen.get().shownFiles ?? []).toEqual([]);
  await untilInView([]);
  // As the back button of the mouse does.
  act(() => openFolder('/q'));
  await untilInView([]);
  act(() => openFolder('/p'));

  act(() => openLeftTab('releases'));
  await untilInView(['/p/a.jpg']);
  names.push('b.jpg');
  await act(() => client.invalidateQueries({ queryKey: folderContentsKey('/p') }));
  await untilInView(['/p/a.jpg', '/p/b.jpg']);
  await canDescribe(0);
  expect(getFilesInView()).toEqual([]);
  act(() => openLeftTab('memo'));
  await canDescribe(2);
  act(() => selectAnew(['/p/a.jpg']));
  await canDescribe(1);
  act(() => openLeftTab('search'));
  await canDescribe(0);
  act(() => selectAnew(['/q/hit.jpg']));
  act(() => openLeftTab('memo'));
  await canDescribe(1);
  act(() => openLeftTab('search'));
  act(() => openFolder('/q'));
  expect([...screen.get().selection]).toEqual(['/q/hit.jpg']);
});

it('keeps the file that is being edited, locked, while its drive is away, and not when its folder is gone', async () => {
  const listing = { 'GET /api/folders': () => listingOf(fileAt('/p/a.jpg')) };
  const others = {
    'GET /api/settings': () => ({}),
    'GET /api/workspaces': () => [{ id: 1, path: '/p', name: 'p' }],
    'GET /api/metadata': () => ({
      title: 'Sea',
      description: '',
      keywords: [],
      country: '',
      category: '',
      category2: '',
    }),
  };
  serve({ ...others, ...listing });
  screen.set({
    rightTab: 'metadata',
    selection: new Set(['/p/a.jpg']),
    awaitedFile: { path: '/p/a.jpg' },
  });
  const { client } = inPage();
  const page = render(<App queryClient={client} />);
  const title = () => page.getByDisplayValue('Sea');
  await waitFor(() => expect(title().matches(':disabled')).toBe(false));

  const error = { code: 'folders.sourceUnavailable', root: '/p', state: 'missing' };
  const answerWith = (routes: Record<string, Route>) => {
    serve({ ...others, ...routes });
    return act(() => client.invalidateQueries({ queryKey: folderContentsKey('/p') }));
  };
  await answerWith({ 'GET /api/folders': () => Response.json({ error }, { status: 503 }) });
  await waitFor(() => expect(title().matches(':disabled')).toBe(true));
  expect(screen.get().shownFiles).toBeNull();
  expect(getTargetFiles()).toEqual([]);
  await answerWith(listing);
  await waitFor(() => expect(title().matches(':disabled')).toBe(false));
  expect(screen.get().activeFile?.path).toBe('/p/a.jpg');
  await answerWith({ 'GET /api/folders': () => refuse(404, { code: 'folders.notFound' }) });
  await waitFor(() => expect(screen.get().activeFile).toBeNull());
});

it.each([
  ['/p', 'of /rome', undefined],
  [null, '', ''],
])(
  'gives search hits the keywords of their own folders, with %s open, unless others are typed: "%s"',
  async (selectedFolder, typed, keywordsOverride) => {
    serve({
      'GET /api/folder-data': (_, { searchParams }) => ({
        keywords: `of ${searchParams.get('path')}`,
        'gps-keywords': 'tokyo',
      }),
      'GET /api/settings': () => ({}),
      'POST /api/ai/preflight': () => ({ ok: true }),
    });
    screen.set({ leftTab: 'search', selectedFolder });
    await askForHints([fileAt('/rome/a.jpg'), fileAt('/oslo/b.jpg')]);
    const { request } = hints.get();
    expect(request).toMatchObject({ folder: '/rome', defaultKeywords: 'of /rome' });
    await generateWithHints(request!, typed);
    expect(taskStore.get().tasks).toMatchObject([
      { files: ['/rome/a.jpg', '/oslo/b.jpg'], pipelineOptions: { keywordsOverride } },
    ]);
  },
);

it('knows every folder that a submission of search hits takes files from', () => {
  const task = { type: 'adobe', status: 'running', folder: '/Rome', files: ['/Rome/a.jpg', '/Oslo/b.jpg'] };
  taskStore.set({ tasks: [task as ProcessingTask] });
  const markers = inPage().render(useProcessingPaths).result.current;
  const isBusy = (folder: string) => folderProcessingMarkers(folder, markers).submission;
  expect(['/Rome', '/Oslo', '/Bern'].map(isBusy)).toEqual([true, true, false]);
});
