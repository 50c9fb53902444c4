import { renderHook } from '@testing-library/react';
import { beforeEach, describe, expect, it, test } from 'vitest';
import { isGridEditLocked, unlockGridEdits, useGridEditLock } from '../../../lib/view/grid-edit-lock';
import type { GridFile } from '../lists/grid-file';
import { followFiles, showFiles } from './follow-folder';
import { answerQuestion } from './questions';
import { screen, startState } from './screen-state';
import {
  clickFile,
  forgetFiles,
  getSelectedFiles,
  getTargetFiles,
  lassoFiles,
  selectAllFiles,
  selectRange,
  showNeighbourPicture,
  steppedFile,
} from './selection';

const file = (name: string) => ({ name, path: `/Photos/${name}` }) as GridFile;
const files = ['a.jpg', 'b.jpg', 'c.jpg', 'd.jpg', 'e.jpg'].map(file);
const [a, b, c, d] = files as [GridFile, GridFile, GridFile, GridFile];
const plain = { ctrlKey: false, shiftKey: false };
const ctrl = { ...plain, ctrlKey: true };
const shift = { ...plain, shiftKey: true };

beforeEach(() => {
  unlockGridEdits();
  screen.set({ ...startState(), shownFiles: files });
});

const selectedNames = () => [...screen.get().selection].map((path) => path.split('/').at(-1)?.[0]).join('');
const activeName = () => screen.get().activeFile?.name;

test.each([
  ['a second click on the only selected file takes everything back', [[b], [b]], '', undefined],
  ['a click among several selects that one alone', [[a], [b, ctrl], [b]], 'b', 'b.jpg'],
  ['Ctrl adds and takes away', [[a], [b, ctrl], [c, ctrl], [a, ctrl]], 'bc', 'a.jpg'],
  ['the only one that Ctrl leaves is the active one', [[a], [b, ctrl], [a, ctrl]], 'b', 'b.jpg'],
  ['Shift adds the range from the active file, in either direction', [[d], [b, shift]], 'dbc', 'b.jpg'],
  ['Shift without an active file selects one', [[c, shift]], 'c', 'c.jpg'],
] as const)('%s', (_, clicks, selected, active) => {
  for (const [clicked, modifiers = plain] of clicks as unknown as [GridFile, typeof plain?][]) {
    clickFile(clicked, modifiers);
  }
  expect([selectedNames(), activeName()]).toEqual([selected, active]);
});

describe('when another file has taken the name of a selected one', () => {
  const numbered = files.map((file, at) => ({ ...file, number: at + 1 }));
  const renumbered = files.map((file, at) => ({ ...file, number: at + 11 }));
  const selectedNumbers = () => getSelectedFiles().map(({ number }) => number);

  it.each<[string, () => void, number[]]>([
    ['stays the file that was chosen', () => {}, [2, 3]],
    ['does so while others come and go', () => [clickFile(d, ctrl), clickFile(c, ctrl)], [2, 14]],
    ['does so when a lasso adds it again', () => lassoFiles(new Set([b.path, d.path]), true), [2, 3, 14]],
    ['is the new file after a click', () => clickFile(b, plain), [12]],
    [
      'is the new file once it was taken away and added',
      () => [clickFile(b, ctrl), clickFile(b, ctrl)],
      [12, 3],
    ],
    ['is the new file after a lasso', () => lassoFiles(new Set([b.path, c.path]), false), [12, 13]],
    ['is the new file when all are selected', selectAllFiles, [11, 12, 13, 14, 15]],
    ['stays the file that was chosen at either end of a range', selectRange, [2, 3]],
  ])('%s', (_, act, expected) => {
    showFiles(numbered);
    lassoFiles(new Set([b.path, c.path]), false);
    showFiles(renumbered);
    act();
    expect(selectedNumbers()).toEqual(expected);
  });

  it.each([
    ['chooses the new file', numbered, [12]],
    ['takes it back if it had no number before', files, []],
  ])('that was the only one, a click %s', (_, before, expected) => {
    showFiles(before);
    clickFile(before[1]!, plain);
    showFiles(renumbered);
    // As in a search, which finds it anew.
    screen.set({ activeFile: renumbered[1]! });
    clickFile(renumbered[1]!, plain);
    expect(selectedNumbers()).toEqual(expected);
  });

  it('what is done with the one in focus is still meant for the file that was clicked', () => {
    showFiles(numbered);
    screen.set({ activeFile: numbered[1]! });
    showFiles(renumbered);
    followFiles(renumbered);
    expect(getTargetFiles()).toMatchObject([{ path: b.path, number: 2 }]);
  });
});

it('takes two spellings of a path for one file', () => {
  screen.set({ selection: new Set(['/photos/A.JPG']) });
  expect(getTargetFiles()).toEqual([a]);
  clickFile(a, ctrl);
  expect(screen.get().selection.size).toBe(0);
});

it('a lasso replaces the selection or adds to it, and its first file becomes active', () => {
  clickFile(d, plain);
  lassoFiles(new Set([b.path, c.path]), true);
  expect([selectedNames(), activeName()]).toEqual(['dbc', 'b.jpg']);
  lassoFiles(new Set(), false);
  expect([selectedNames(), activeName()]).toEqual(['', 'b.jpg']);
});

it('only files in view stay selected, but a search that finds nothing yet drops none', () => {
  selectAllFiles();
  showFiles([]);
  expect(screen.get().selection.size).toBe(5);
  showFiles([b, c]);
  expect(selectedNames()).toBe('bc');
});

it('a photo that somebody else has renamed stays selected', () => {
  const numbered = files.map((file, at) => ({ ...file, number: at + 1 }));
  const renamed = { ...numbered[1]!, ...file('renamed.jpg') };
  showFiles(numbered);
  clickFile(numbered[1]!, plain);
  showFiles([numbered[0]!, renamed, numbered[2]!]);
  expect([getSelectedFiles(), activeName()]).toEqual([[renamed], 'renamed.jpg']);
  // What a search hides is not selected any more.
  showFiles([numbered[0]!]);
  expect(getSelectedFiles()).toEqual([]);
});

it('the only file that a search leaves selected is the active one, also once all are shown again', () => {
  clickFile(a, plain);
  clickFile(b, ctrl);
  showFiles([a, c]);
  showFiles(files);
  expect([selectedNames(), activeName()]).toEqual(['a', 'a.jpg']);
});

it('no key acts on an active file that a search or a filter hides', () => {
  clickFile(a, plain);
  showFiles([b, c]);
  expect(getTargetFiles()).toEqual([]);
  showFiles(files);
  expect(getTargetFiles()).toEqual([a]);
});

it('files that are gone are neither selected nor active', () => {
  selectAllFiles();
  clickFile(a, ctrl);
  forgetFiles(['/photos/a.jpg', b.path]);
  expect([selectedNames(), activeName()]).toEqual(['cde', undefined]);
});

it.each([
  ['click', () => clickFile(b, plain)],
  ['lasso', () => lassoFiles(new Set([b.path]), false)],
])('files that are edited together stay selected until the user agrees to what a %s asks', (_, act) => {
  clickFile(a, plain);
  lockEdits();
  showFiles([b]);
  selectAllFiles();
  act();
  expect([selectedNames(), activeName()]).toEqual(['a', 'a.jpg']);
  answerQuestion(false);
  expect([selectedNames(), activeName(), isGridEditLocked()]).toEqual(['a', 'a.jpg', true]);
  act();
  answerQuestion(true);
  expect([selectedNames(), activeName(), isGridEditLocked()]).toEqual(['b', 'b.jpg', false]);
});

it('the active file is the newest record of it, and none once it is gone', () => {
  clickFile(a, plain);
  const written = { ...a, modifiedTime: 5 };
  followFiles([written, b]);
  expect(screen.get().activeFile).toBe(written);
  followFiles([b]);
  expect(screen.get().activeFile).toBeNull();
});

test.each([
  [null, 3, 'a.jpg'],
  [d, 1, 'e.jpg'],
  [d, 4, 'e.jpg'],
  [b, -4, 'a.jpg'],
  [file('filtered-out.jpg'), 1, 'a.jpg'],
])('from %o a step of %i leads to %s', (active, offset, name) => {
  expect(steppedFile(files, active, offset)?.name).toBe(name);
});

it('the full-size view stops before a video, and takes a single selected file along but not several', () => {
  screen.set({ shownFiles: [a, b, { ...c, mediaType: 'video' }, d] });
  clickFile(a, plain);
  for (const offset of [-1, 1, 1] as const) showNeighbourPicture(offset);
  expect([selectedNames(), activeName()]).toEqual(['b', 'b.jpg']);
  clickFile(d, ctrl);
  clickFile(b, shift);
  showNeighbourPicture(-1);
  expect([selectedNames(), activeName()]).toEqual(['bdc', 'a.jpg']);
});

function lockEdits(): void {
  renderHook(useGridEditLock).result.current.lock();
}
