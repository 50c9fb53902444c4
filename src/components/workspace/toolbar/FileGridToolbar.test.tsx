import { act, fireEvent, render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { countAgencyStatuses } from '../../../lib/agencies/statuses/status-facets';
import { initI18n } from '../../../lib/text/i18n';
import { GRID_VIEW_DEFAULTS } from '../../../lib/view/grid-view-state';
import { isRowClamped, mostColumns, SLIDER_COMMIT_DELAY_MS, toggleGridLock } from '../grid/row-size';
import { NO_FILTER } from '../state/view-state';
import { FileGridToolbar, type FileGridToolbarProps } from './FileGridToolbar';

initI18n();

let barWidth = 1000;

beforeEach(() => {
  barWidth = 1000;
  vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockImplementation(() => barWidth);
  Element.prototype.hasPointerCapture ??= () => false;
  Element.prototype.scrollIntoView ??= () => {};
  // As browsers insert a text for a page.
  document.execCommand ??= (_command, _ui, text = '') => {
    const field = document.activeElement as HTMLInputElement;
    field.setRangeText(text, field.selectionStart!, field.selectionEnd!, 'end');
    return fireEvent.input(field);
  };
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function renderBar(more: Partial<FileGridToolbarProps> = {}) {
  const on = {
    onSearchTextChange: vi.fn(),
    onSearchScopeChange: vi.fn(),
    onSortFieldChange: vi.fn(),
    onSortDirectionChange: vi.fn(),
    onFilterChange: vi.fn(),
    onThumbSizeChange: vi.fn(),
    onLockedCountChange: vi.fn(),
  };
  const props: FileGridToolbarProps = {
    ...GRID_VIEW_DEFAULTS,
    folderName: 'Trip',
    filter: NO_FILTER,
    mediaCounts: { photo: 3, video: 0, raw: 0 },
    readyCount: 1,
    incompleteCount: 2,
    searchText: '',
    columns: 5,
    gridWidth: 1000,
    ...on,
    ...more,
  };
  const { rerender } = render(<FileGridToolbar {...props} />);
  return {
    ...on,
    change: (next: Partial<FileGridToolbarProps>) => rerender(<FileGridToolbar {...props} {...next} />),
  };
}

const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name });
const pass = (ms: number) => act(() => void vi.advanceTimersByTime(ms));

it('applies a series of steps once, when it has come to rest', () => {
  vi.useFakeTimers();
  const { onThumbSizeChange } = renderBar();
  const turnUp = () => fireEvent.wheel(button('More'), { deltaY: -100 });
  turnUp();
  pass(500);
  turnUp();
  fireEvent.wheel(button('More'), { deltaY: 0 });
  // The page must not scroll along.
  expect(turnUp()).toBe(false);
  expect(button('5 per row').textContent).toBe('8');
  pass(SLIDER_COMMIT_DELAY_MS - 1);
  expect(onThumbSizeChange).not.toHaveBeenCalled();
  pass(1);
  expect(onThumbSizeChange.mock.calls).toEqual([[Math.floor(1000 / 8) - 16]]);
});

it('changes the locked count instead, and not beyond its limit', () => {
  vi.useFakeTimers();
  const { onThumbSizeChange, onLockedCountChange, change } = renderBar();
  fireEvent.click(button('More'));
  // Whoever locks meanwhile means the lock.
  change({ locked: true, lockedCount: 20, maxLockedCount: 20 });
  fireEvent.click(button('More'));
  for (let step = 0; step < 30; step++) fireEvent.click(button('More'));
  pass(SLIDER_COMMIT_DELAY_MS);
  expect(onLockedCountChange.mock.calls).toEqual([[20]]);
  expect(onThumbSizeChange).not.toHaveBeenCalled();
});

it('locks what is on screen and unlocks without a jump', () => {
  const view = { ...GRID_VIEW_DEFAULTS, gridLocked: false };
  expect(toggleGridLock(view, { columns: 0, width: 0 })).toEqual({});
  const locked = { ...view, ...toggleGridLock(view, { columns: 5, width: 900 }) };
  expect(locked).toMatchObject({ gridLocked: true, gridLockedCount: 5 });
  expect(toggleGridLock(locked, { columns: 5, width: 900 })).toEqual({ gridLocked: false, thumbSize: 164 });
  expect([isRowClamped(locked, 4), isRowClamped(locked, 5), isRowClamped(view, 4)]).toEqual([
    true,
    false,
    false,
  ]);
  expect([0, 1000, 50].map(mostColumns)).toEqual([20, 12, 1]);
});

it('turns the order round, or chooses another', async () => {
  const user = userEvent.setup();
  const { onSortFieldChange, onSortDirectionChange, change } = renderBar();
  const choose = async (open: string, name: string) => {
    await user.click(button(open));
    await user.click(screen.getByRole('menuitem', { name: new RegExp(name) }));
  };
  await choose('Sort: Modified Date', 'Modified Date');
  expect(onSortDirectionChange.mock.calls).toEqual([['asc']]);
  await choose('Sort: Modified Date', 'Size');
  change({ sortField: 'random' });
  await choose('Sort: Random', 'Random');
  expect(onSortFieldChange.mock.calls).toEqual([['size'], ['random']]);
  expect(onSortDirectionChange).toHaveBeenCalledTimes(1);
});

it.each([
  ['harbour ', 'old |', 'old harbour'],
  ['harbour\u00a0', '|', 'harbour'],
  ['港 ', '|', '港'],
  // What joins words, or ends in a sign, was chosen with its blanks.
  [' and ', '|', ' and '],
  ['harbour, ', '|', 'harbour, '],
  ['old ', '|harbour', 'old harbour'],
])(
  'searches for a word that was copied with the blank behind it: "%s" at "%s"',
  async (copied, at, sought) => {
    const user = userEvent.setup();
    const { onSearchTextChange } = renderBar({ searchText: at.replace('|', '') });
    const field = screen.getByRole<HTMLInputElement>('textbox', { name: 'Search' });
    await user.click(field);
    field.setSelectionRange(at.indexOf('|'), at.indexOf('|'));
    await user.paste(copied);
    expect(onSearchTextChange.mock.calls).toEqual([[sought]]);
  },
);

it('replaces what was searched for, in the fields that are ticked', async () => {
  const user = userEvent.setup();
  const onReplace = vi.fn();
  const { change } = renderBar({ onReplace, searchText: '  ' });
  await user.click(button('Search in:'));
  const panel = within(screen.getByRole('dialog'));
  await user.click(panel.getByPlaceholderText('Replace with...'));
  await user.paste('sea ');
  const replaceAll = panel.getByRole<HTMLButtonElement>('button', { name: 'Replace All' });
  expect(replaceAll.disabled).toBe(true);
  change({ onReplace, searchText: 'Ocean ' });
  await user.click(panel.getAllByRole('checkbox', { name: 'Description' })[1]!);
  await user.click(replaceAll);
  expect(onReplace.mock.calls).toEqual([['Ocean ', 'sea', ['title', 'keywords'], false]]);
});

it('offers in the filter only what the files have, and what is chosen', async () => {
  const user = userEvent.setup();
  const availableFilters = {
    mediaTypes: new Set(['photo']),
    metadataStatus: new Set(['ready']),
    microstockStatus: new Set<string>(),
    scheduledStatus: new Set<string>(),
    videoFps: new Set<string>(),
    videoBitrate: new Set<string>(),
  };
  const filter = { ...NO_FILTER, mediaTypes: new Set(['raw'] as const) };
  const { onFilterChange } = renderBar({ availableFilters, filter });
  await user.click(button('Filters'));
  const panel = within(screen.getByRole('dialog'));
  const enabled = panel.getAllByRole<HTMLButtonElement>('button').filter(({ disabled }) => !disabled);
  expect(enabled.map(({ textContent }) => textContent)).toEqual(['Photo', 'RAW', 'Ready', 'Clear']);
  await user.click(panel.getByRole('button', { name: 'RAW' }));
  expect(onFilterChange).toHaveBeenCalledWith(NO_FILTER);
});

it.each([
  { files: [{}], text: 'ADOBE' },
  { files: [], text: 'No submissions' },
])(
  'keeps the room of the agencies until the files of the next folder are known: $text',
  ({ files, text }) => {
    const { change } = renderBar({ agencyCounts: countAgencyStatuses(files) });
    const look = () => {
      const line = screen.queryByText(text);
      return line && getComputedStyle(line).visibility;
    };
    expect(look()).toBe('visible');
    change({ agencyCounts: undefined, isLoading: true });
    expect(look()).toBe('hidden');
    // As for a folder that cannot be read.
    change({ agencyCounts: undefined });
    expect(look()).toBeNull();
  },
);

it('folds the buttons into menus when it is narrow', async () => {
  barWidth = 350;
  const user = userEvent.setup();
  const onDelete = vi.fn();
  renderBar({ onDelete, selectedCount: 1 });
  expect(screen.queryByRole('button', { name: 'Delete' })).toBeNull();
  expect(screen.queryByRole('slider')).toBeNull();
  await user.click(button('More'));
  await user.click(screen.getByRole('menuitem', { name: 'Delete' }));
  expect(onDelete).toHaveBeenCalledOnce();
  await user.click(button('5 per row'));
  expect(screen.getByRole('slider').getAttribute('aria-valuemax')).toBe('12');
});
