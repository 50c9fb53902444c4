/*
 * Feeds small hand-built folders to the two list hooks, then checks the names they hand back,
 * their order and the counts beside them. Most cases rerender one mounted hook, because what is
 * shown depends on what was on screen before: a chosen or just written file keeps its place until
 * `orderedFor` changes. The steps within such a case therefore build on each other and cannot be
 * reordered. Modification times are picked so that a file that wrongly moved, or wrongly stayed,
 * gives a different list of names.
 */
import { renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { noteOwnWrites } from '../../../lib/files/own-writes';
import { GRID_VIEW_DEFAULTS } from '../../../lib/view/grid-view-state';
import { NO_FILTER } from '../state/view-state';
import { type ListView, useFileLists } from './file-lists';
import type { GridFile } from './grid-file';
import { type SearchListView, useSearchLists } from './search-lists';

/**
 * The name is cut from the path, so '/a/31.jpg' gives '31.jpg'. Unless a test says otherwise,
 * `metadataComplete` is null, which counts as neither ready nor incomplete.
 */
const file = (path: string, more: Partial<GridFile> = {}) =>
  ({
    path,
    name: path.slice(path.lastIndexOf('/') + 1),
    size: 1,
    modifiedTime: 1,
    createdTime: 1,
    mediaType: 'photo',
    metadataComplete: null,
    ...more,
  }) as GridFile;

/**
 * `orderedFor` is the same text in each view, so rerenders within a test carry on the same order
 * unless they override it.
 */
const view = (more: Partial<ListView> = {}): ListView => ({
  ...GRID_VIEW_DEFAULTS,
  sortField: 'name',
  sortDirection: 'asc',
  filter: NO_FILTER,
  searchText: '',
  chosenPaths: new Set(),
  orderedFor: 'the folder',
  ...more,
});
const namesOf = (files: GridFile[]) => files.map(({ name }) => name);

/**
 * Out of name order on purpose, with one ready file, one incomplete and two whose metadata is
 * null.
 */
const folder = [
  file('/a/3.jpg', { metadataComplete: true }),
  file('/a/2.mp4', { mediaType: 'video', metadataComplete: false }),
  file('/a/1.jpg'),
  file('/a/31.jpg'),
];

/**
 * The files come from the closure and stay the same array across rerenders; only the view can be
 * replaced through `rerender`.
 */
const listsOf = (files: GridFile[] | undefined, shown: ListView) =>
  renderHook(({ current }) => useFileLists(files, current), { initialProps: { current: shown } });

it('filters, searches and sorts the folder, and counts all of it', () => {
  const photos = { ...NO_FILTER, mediaTypes: new Set(['photo'] as const) };
  // Three photos pass the filter, and the text '3' then leaves two of them. `shownCount` is taken
  // before the search and so stays at 3, while the media counts and the metadata counts cover all
  // four files.
  const { result } = listsOf(folder, view({ filter: photos, searchText: '3' }));
  expect(namesOf(result.current.files)).toEqual(['3.jpg', '31.jpg']);
  expect(result.current).toMatchObject({
    shownCount: 3,
    totalCount: 4,
    isSearched: true,
    mediaCounts: { photo: 3, video: 1, raw: 0 },
    readyCount: 1,
    incompleteCount: 1,
  });
});

it('honours the single media type of earlier versions until one is chosen', () => {
  const { result, rerender } = listsOf(folder, view({ mediaFilter: 'video' }));
  expect(namesOf(result.current.files)).toEqual(['2.mp4']);
  const photos = { ...NO_FILTER, mediaTypes: new Set(['photo'] as const) };
  // `mediaFilter` still says video here, but a non-empty `mediaTypes` set overrules it.
  rerender({ current: view({ mediaFilter: 'video', filter: photos }) });
  expect(namesOf(result.current.files)).toEqual(['1.jpg', '3.jpg', '31.jpg']);
});

it('hands out the same lists while nothing about them changes', () => {
  const shown = view({ searchText: 'jpg' });
  const { result, rerender } = listsOf(folder, shown);
  const { files, availableFilters, mediaCounts } = result.current;
  // The view is a new object with the same field values. The memos depend on the fields, not on
  // the view itself, so the lists must be identical by reference and not just equal.
  rerender({ current: { ...shown } });
  expect(result.current.files).toBe(files);
  expect(result.current.availableFilters).toBe(availableFilters);
  expect(result.current.mediaCounts).toBe(mediaCounts);
});

it('keeps a chosen file in view and in its place while its metadata is edited, and no other', () => {
  const unready = { ...NO_FILTER, metadataStatus: new Set(['incomplete'] as const) };
  const before = [3, 2, 1].map((time) =>
    file(`/a/${time}.jpg`, { modifiedTime: time, metadataComplete: false }),
  );
  // `with` returns a copy, so `before` stays as it was and can be rendered again further down. The
  // edited 2.jpg now fails the incomplete filter and, with time 9, would sort first.
  const after = before.with(1, { ...before[1]!, modifiedTime: 9, metadataComplete: true });
  const newest = view({ sortField: 'date', sortDirection: 'desc', filter: unready });
  // Spreading `newest` keeps the same filter object. A filter built afresh for each call would
  // count as a new question, and the chosen file would no longer be held in view.
  const chosen = (path: string): ListView => ({ ...newest, chosenPaths: new Set([path]) });
  const { result, rerender } = renderHook(({ files, shown }) => useFileLists(files, shown), {
    initialProps: { files: before, shown: chosen('/a/2.jpg') },
  });
  const shows = (files: GridFile[], shown: ListView) => {
    rerender({ files, shown });
    return namesOf(result.current.files);
  };
  // Still chosen, 2.jpg neither drops out nor jumps ahead of 3.jpg.
  expect(shows(after, chosen('/a/2.jpg'))).toEqual(['3.jpg', '2.jpg', '1.jpg']);
  expect(shows(after, chosen('/a/1.jpg'))).toEqual(['3.jpg', '1.jpg']);
  // Choosing 2.jpg again does not bring it back: files are held from what was last on screen, and
  // it left the screen in the step before.
  expect(shows(after, chosen('/a/2.jpg'))).toEqual(['3.jpg', '1.jpg']);

  expect(shows(before, { ...chosen('/a/1.jpg'), filter: NO_FILTER })).toEqual(['3.jpg', '2.jpg', '1.jpg']);
  // The chosen file is now 1.jpg, so nothing holds 2.jpg and its time of 9 takes it to the front.
  expect(shows(after, { ...chosen('/a/1.jpg'), filter: NO_FILTER })).toEqual(['2.jpg', '3.jpg', '1.jpg']);

  const editing = { ...chosen('/a/2.jpg'), filter: NO_FILTER, orderedFor: 'another folder' };
  // Rendered for its effect alone: it sets the order 3, 2, 1 under the new `orderedFor`, from
  // which the edit in the next step must not move 2.jpg.
  shows(before, editing);
  expect(shows(after, editing)).toEqual(['3.jpg', '2.jpg', '1.jpg']);
  // A changed `orderedFor` sorts anew, and then even the chosen file moves.
  expect(shows(after, { ...editing, orderedFor: 'a refresh' })).toEqual(['2.jpg', '3.jpg', '1.jpg']);
});

it('keeps a file in its place that Corvalo has written into, until the order begins anew', () => {
  const before = [3, 2, 1].map((time) =>
    file(`/a/${time}.jpg`, { modifiedTime: time, metadataComplete: true }),
  );
  const newest = view({ sortField: 'date', sortDirection: 'desc' });
  const { result, rerender } = renderHook(({ files, shown }) => useFileLists(files, shown), {
    initialProps: { files: before, shown: newest },
  });
  // Noted as '/A/1.jpg' while the list has '/a/1.jpg': the file must be recognised despite the
  // different case.
  noteOwnWrites(['/A/1.jpg']);
  // The times become 3 for 3.jpg, 7 for 2.jpg and 8 for 1.jpg. By date alone the order would be 1,
  // 2, 3; with 1.jpg held in last place, just 2.jpg moves up.
  const after = before.map((one) => ({
    ...one,
    modifiedTime: one.name === '3.jpg' ? 3 : 9 - one.modifiedTime,
  }));
  rerender({ files: after, shown: newest });
  // The other one was changed by another program.
  expect(namesOf(result.current.files)).toEqual(['2.jpg', '3.jpg', '1.jpg']);
  // Choosing the written file must not release it from its place either.
  rerender({ files: after, shown: { ...newest, chosenPaths: new Set(['/a/1.jpg']) } });
  expect(namesOf(result.current.files)).toEqual(['2.jpg', '3.jpg', '1.jpg']);
  rerender({ files: after, shown: { ...newest, orderedFor: 'opened again' } });
  expect(namesOf(result.current.files)).toEqual(['1.jpg', '2.jpg', '3.jpg']);

  // Two that exchange their names.
  noteOwnWrites(['/a/1.jpg', '/a/3.jpg']);
  noteOwnWrites(['/a/1.jpg', '/a/3.jpg'], true);
  // The times are now 7, 3 and 2 for 3.jpg, 2.jpg and 1.jpg. `orderedFor` is the same as in the
  // last render, so the full date order expected here shows that neither of the two noted files
  // was held.
  const exchanged = after.map((one) => ({ ...one, modifiedTime: 10 - one.modifiedTime }));
  rerender({ files: exchanged, shown: { ...newest, orderedFor: 'opened again' } });
  expect(namesOf(result.current.files)).toEqual(['3.jpg', '2.jpg', '1.jpg']);
});

it('puts the files in hand first, and each back in its place when it is done', () => {
  const files = [4, 3, 2, 1].map((time) =>
    file(`/a/${time}.jpg`, { modifiedTime: time, metadataComplete: true }),
  );
  const newest = view({ sortField: 'date', sortDirection: 'desc', workFirst: true });
  const { result, rerender } = renderHook((shown: GridFile[]) => useFileLists(shown, newest), {
    initialProps: files,
  });
  // States go by position in `files`, and positions left out become null. In the first call below
  // 3.jpg is queued and 1.jpg is processing; just the latter moves to the front.
  const become = (...states: GridFile['processingState'][]) => {
    rerender(files.map((one, at) => ({ ...one, processingState: states[at] ?? null })));
    return namesOf(result.current.files);
  };
  expect(become(null, 'queued', null, 'processing')).toEqual(['1.jpg', '4.jpg', '3.jpg', '2.jpg']);
  expect(become(null, 'processing')).toEqual(['3.jpg', '4.jpg', '2.jpg', '1.jpg']);
  expect(become()).toEqual(['4.jpg', '3.jpg', '2.jpg', '1.jpg']);
});

it('has nothing to offer before the folder was read', () => {
  // Undefined stands for a folder not read yet. The file list is empty all the same, whereas the
  // facets stay undefined instead of becoming empty sets.
  const { result } = listsOf(undefined, view());
  expect(result.current).toMatchObject({ files: [], totalCount: 0, availableFilters: undefined });
});

it.each<[string, Partial<SearchListView>, string[], string[] | undefined]>([
  ['plain', { groupByFolder: false }, ['1.jpg', '2.jpg', '3.jpg', '4.jpg', '5.jpg'], undefined],
  // "/z" was not named by the search.
  ['grouped', {}, ['3.jpg', '1.jpg', '4.jpg', '2.jpg', '5.jpg'], ['/c', '/b', '/z']],
  ['by path', { sortFoldersByPath: true }, ['1.jpg', '4.jpg', '3.jpg', '2.jpg', '5.jpg'], ['/b', '/c', '/z']],
  ['chosen folders', { selectedFolders: new Set(['/b', '/c']) }, ['3.jpg', '1.jpg', '4.jpg'], ['/c', '/b']],
  ['ignored folders', { ignoredFolders: new Set(['/b']) }, ['3.jpg', '2.jpg', '5.jpg'], ['/c', '/z']],
])('lists search results in the order on screen: %s', (_, search, expected, folders) => {
  // The hits arrive sorted neither by name nor by folder. '/empty' is among the groups but has no
  // hit, so no case expects a group for it.
  const results = ['/b/4.jpg', '/z/2.jpg', '/c/3.jpg', '/b/1.jpg', '/z/5.jpg'].map((path) => file(path));
  const { result } = renderHook(() =>
    useSearchLists(results, view(), {
      ignoredFolders: new Set(),
      groupByFolder: true,
      folderGroups: [{ folder: '/c' }, { folder: '/empty' }, { folder: '/b' }],
      sortFoldersByPath: false,
      selectedFolders: new Set(),
      ...search,
    }),
  );
  // The flat list must run through the groups as they stand on screen: with /c, /b, /z that is 3,
  // then 1 and 4, then 2 and 5, sorted by name within each folder.
  expect(namesOf(result.current.files)).toEqual(expected);
  expect(result.current.groups?.map((group) => group.folder)).toEqual(folders);
});
