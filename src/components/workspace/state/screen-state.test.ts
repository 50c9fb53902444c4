import { renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, test, vi } from 'vitest';
import { loadGridViewState, saveGridViewState } from '../../../lib/view/grid-view-state';
import { createStore } from '../../../lib/view/store';
import { setSortDirection, setSortField, useListView } from '../grid/list-controls';
import type { GridFile } from '../lists/grid-file';
import { PICKER_RECOVERY_KEY } from './interrupted-pick';
import { keepViewSaved, screen, startState } from './screen-state';
import { sortByProcess } from './work';

beforeEach(() => {
  localStorage.clear();
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

it('comes back as it was left, also when it is left at once', () => {
  const writes = vi.spyOn(Storage.prototype, 'setItem');
  const store = createStore(startState());
  const stop = keepViewSaved(store);
  store.set({ selectedFolder: '/p', expandedPaths: new Set(['/p']) });
  vi.advanceTimersByTime(200);
  store.set({ sortField: 'name', activeFile: { path: '/p/a.jpg' } as GridFile, searchText: 'sea' });
  vi.advanceTimersByTime(299);
  expect(writes).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(writes).toHaveBeenCalledTimes(1);
  store.set({ searchText: 'sun', selection: new Set(['/p/a.jpg']) });
  vi.runAllTimers();
  expect(writes).toHaveBeenCalledTimes(1);

  store.set({ thumbSize: 300 });
  window.dispatchEvent(new Event('pagehide'));
  expect(startState()).toMatchObject({
    selectedFolder: '/p',
    expandedPaths: new Set(['/p']),
    sortField: 'name',
    thumbSize: 300,
    awaitedFile: { path: '/p/a.jpg' },
    searchText: '',
  });
  stop();
  writes.mockRestore();
});

it('leaves the scroll offset to the tree, and the file to come back to while its folder loads', () => {
  saveGridViewState({ ...loadGridViewState(), activeFilePath: '/p/a.jpg' });
  const store = createStore(startState());
  const stop = keepViewSaved(store);
  saveGridViewState({ ...loadGridViewState(), scrollTop: 70 });
  store.set({ viewMode: 'table' });
  stop();
  expect(loadGridViewState()).toMatchObject({ viewMode: 'table', scrollTop: 70, activeFilePath: '/p/a.jpg' });
});

it('puts files in work first for this page only, unless the user wants them there', () => {
  screen.set({ ...startState(), sortField: 'name', sortDirection: 'desc' });
  const stop = keepViewSaved();
  sortByProcess();
  sortByProcess();
  screen.set({ thumbSize: 300 });
  vi.runAllTimers();
  expect(screen.get()).toMatchObject({ sortField: 'process', sortDirection: 'asc' });
  expect(startState()).toMatchObject({ sortField: 'name', sortDirection: 'desc', thumbSize: 300 });
  setSortDirection('desc');
  stop();
  expect(startState()).toMatchObject({ sortField: 'process', sortDirection: 'desc' });
});

it('leaves the files around those in work in the order that the user had chosen', () => {
  screen.set({ ...startState(), sortField: 'date', sortDirection: 'desc' });
  sortByProcess();
  const view = () => renderHook(() => useListView(null)).result.current;
  expect(view()).toMatchObject({ sortField: 'date', sortDirection: 'desc', workFirst: true });
  setSortField('date');
  expect(view()).toMatchObject({ sortField: 'date', sortDirection: 'desc', workFirst: false });
});

test.each([
  [59_000, '/picked', true],
  [61_000, '/saved', false],
])('a file picker that was open %i ms ago', (age, folder, interrupted) => {
  saveGridViewState({ ...loadGridViewState(), selectedFolder: '/saved' });
  localStorage.setItem(PICKER_RECOVERY_KEY, JSON.stringify({ folder: '/picked', ts: 1_000_000 }));
  const state = startState(1_000_000 + age);
  expect([state.selectedFolder, state.pickInterrupted]).toEqual([folder, interrupted]);
  expect(localStorage.getItem(PICKER_RECOVERY_KEY)).toBeNull();
});
