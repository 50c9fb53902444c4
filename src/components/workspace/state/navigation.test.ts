import { renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isGridEditLocked, unlockGridEdits, useGridEditLock } from '../../../lib/view/grid-edit-lock';
import type { GridFile } from '../lists/grid-file';
import { followFiles, showFiles } from './follow-folder';
import { createNavigation } from './navigation';
import { answerQuestion } from './questions';
import { screen, startState } from './screen-state';

const services = {
  history: { push: vi.fn(), back: vi.fn(), forward: vi.fn() },
  addRecent: vi.fn(),
  reveal: vi.fn(),
};
const navigation = createNavigation(() => services);
const file = (path: string) => ({ path, name: path.split('/').at(-1) }) as GridFile;

beforeEach(() => {
  vi.clearAllMocks();
  localStorage.clear();
  screen.set({ ...startState(), selectedFolder: '/p/old' });
});

afterEach(unlockGridEdits);

it('opening a folder leaves nothing of the old one behind but its media filter', () => {
  const { filter } = screen.get();
  screen.set({
    selection: new Set(['/p/old/a.jpg']),
    activeFile: file('/p/old/a.jpg'),
    groupFolders: ['/p'],
    filter: { ...filter, mediaTypes: new Set(['video']), microstockStatus: new Set(['AP']) },
  });
  navigation.navigateToFolder('/p/new/deep');
  expect(screen.get()).toMatchObject({
    selectedFolder: '/p/new/deep',
    selection: new Set(),
    activeFile: null,
    groupFolders: null,
    expandedPaths: new Set(['/', '/p', '/p/new', '/p/new/deep']),
    filter: { mediaTypes: new Set(['video']), microstockStatus: new Set() },
  });
  expect(services.history.push).toHaveBeenCalledWith('/p/new/deep');
  expect(services.addRecent).toHaveBeenCalledWith('/p/new/deep');
});

it('unsaved edits are only dropped when the user agrees', () => {
  const { result } = renderHook(useGridEditLock);
  result.current.lock();
  result.current.setDirtyCount(3);
  navigation.navigateToFolder('/p/new');
  expect(screen.get().question).toMatchObject({ title: { values: { count: 3 } }, destructive: true });
  answerQuestion(false);
  expect([screen.get().selectedFolder, isGridEditLocked()]).toEqual(['/p/old', true]);

  navigation.navigateToFolder('/p/new');
  answerQuestion(true);
  expect([screen.get().selectedFolder, isGridEditLocked()]).toEqual(['/p/new', false]);
});

it('who leaves during a save that does not end is asked after a while', () => {
  vi.useFakeTimers();
  const { result } = renderHook(useGridEditLock);
  result.current.lock();
  result.current.setSaving(true);
  navigation.navigateToFolder('/p/new');
  expect(screen.get().question).toBeNull();
  vi.runAllTimers();
  vi.useRealTimers();
  answerQuestion(true);
  expect([screen.get().selectedFolder, isGridEditLocked()]).toEqual(['/p/new', false]);
});

it('going back counts only when the user leaves the edit', () => {
  services.history.back.mockReturnValue('/p/before');
  screen.set({ leftTab: 'search' });
  const { result } = renderHook(useGridEditLock);
  result.current.lock();
  navigation.goBack();
  answerQuestion(false);
  expect(services.history.forward).toHaveBeenCalledOnce();
  expect(screen.get()).toMatchObject({ selectedFolder: '/p/old', leftTab: 'search' });

  navigation.goBack();
  answerQuestion(true);
  expect(services.history.forward).toHaveBeenCalledOnce();
  expect(screen.get()).toMatchObject({ selectedFolder: '/p/before', leftTab: 'search' });
});

it('turns to a file as soon as its folder has been read', () => {
  vi.useFakeTimers();
  const scrolledTo = vi.fn();
  const listen = (event: Event) => scrolledTo((event as CustomEvent<string>).detail);
  window.addEventListener('scroll-to-file', listen);
  navigation.openFolderAtFile('/p/new', 'b.jpg');
  expect(services.reveal).toHaveBeenCalledWith('/p/new');
  followFiles([file('/p/new/a.jpg'), file('/p/new/b.jpg')]);
  expect(screen.get()).toMatchObject({ selection: new Set(['/p/new/b.jpg']), awaitedFile: null });
  vi.runAllTimers();
  expect(scrolledTo).toHaveBeenCalledWith('/p/new/b.jpg');

  screen.set({ searchText: 'a' });
  const narrowed = [file('/p/narrowed/a.jpg'), file('/p/narrowed/b.jpg')];
  navigation.openFolderAtFile('/p/narrowed', 'b.jpg');
  // The list follows the search text a moment later, and is made once more without the file.
  for (const shown of [narrowed.slice(0, 1), narrowed.slice(0, 1), narrowed]) {
    showFiles(shown);
    followFiles(narrowed);
    expect(screen.get().searchText).toBe('');
  }
  expect(screen.get()).toMatchObject({ selection: new Set(['/p/narrowed/b.jpg']), awaitedFile: null });

  navigation.openFolderAtFile('/p/other', 'gone.jpg');
  followFiles([file('/p/other/a.jpg')]);
  expect(screen.get()).toMatchObject({ selection: new Set(), activeFile: null, awaitedFile: null });
  window.removeEventListener('scroll-to-file', listen);
  vi.useRealTimers();
});

it('the folders of a content type take the place of the files, and one of them is open', () => {
  navigation.showFolderGroup(['/p/one', '/p/two']);
  expect(screen.get()).toMatchObject({ selectedFolder: '/p/one', groupFolders: ['/p/one', '/p/two'] });
  navigation.showFolderGroup(['/p/zero', '/p/one']);
  expect(screen.get().selectedFolder).toBe('/p/one');
});

it.each([
  ['navigateToFolder', { history: 1, recent: 1, revealed: 0 }],
  ['openBreadcrumb', { history: 0, recent: 0, revealed: 0 }],
  ['openRecent', { history: 1, recent: 0, revealed: 0 }],
  ['openAndRevealFolder', { history: 1, recent: 1, revealed: 1 }],
  ['openInWorkspace', { history: 0, recent: 0, revealed: 1 }],
] as const)('%s shows the files of the folder, and besides: %o', (way, expected) => {
  screen.set({ groupFolders: ['/p'] });
  navigation[way]('/p/new');
  expect(screen.get()).toMatchObject({ selectedFolder: '/p/new', groupFolders: null });
  expect({
    history: services.history.push.mock.calls.length,
    recent: services.addRecent.mock.calls.length,
    revealed: services.reveal.mock.calls.length,
  }).toEqual(expected);
});
