import { beforeEach, expect, test, vi } from 'vitest';
import { GRID_VIEW_DEFAULTS, loadGridViewState, saveGridViewState } from './grid-view-state';

beforeEach(() => localStorage.clear());

/** What comes back of a record that some version of the page has stored. */
function reload(stored: unknown) {
  saveGridViewState(stored as Parameters<typeof saveGridViewState>[0]);
  return loadGridViewState();
}

test('starts with the defaults, as a copy of their own', () => {
  loadGridViewState().filter.mediaTypes.push('photo');
  expect(loadGridViewState()).toEqual(GRID_VIEW_DEFAULTS);
});

test.each(['{broken', '[]', 'null', '"text"'])('a stored %s gives the defaults', (text) => {
  saveGridViewState({ ...GRID_VIEW_DEFAULTS });
  const key = localStorage.key(0)!;
  localStorage.setItem(key, text);
  expect(loadGridViewState()).toEqual(GRID_VIEW_DEFAULTS);
});

test('a record comes back as it was saved, but for frame rate and bit rate', () => {
  const filter = {
    mediaTypes: ['video' as const],
    metadataStatus: ['ready' as const],
    microstockStatus: ['G-UNSCHED' as const],
    scheduledStatus: [],
  };
  const state = {
    ...GRID_VIEW_DEFAULTS,
    selectedFolder: 'D:\\Photos',
    expandedPaths: ['D:\\Photos'],
    panelLayout: { left: 260, right: 380 },
    expandedGroups: [],
    scrollTop: 12,
  };
  expect(reload({ ...state, filter: { ...filter, videoFps: ['25'] } })).toEqual({ ...state, filter });
});

test('understands what older versions stored', () => {
  vi.stubGlobal('innerWidth', 1500);
  const state = reload({
    viewMode: 'list',
    selectedFilePath: '/a.jpg',
    panelLayout: { left: 20, center: 50, right: 30 },
    filter: { microstockStatus: ['AS-approved', 'SS-rejected', 'XX'] },
  });
  vi.unstubAllGlobals();
  expect(state).toMatchObject({
    viewMode: 'table',
    activeFilePath: '/a.jpg',
    panelLayout: { left: 300, right: 450 },
    filter: { mediaTypes: [], microstockStatus: ['AP', 'SR'] },
  });
  expect(state).not.toHaveProperty('selectedFilePath');
});

test.each([
  [{ activeTab: 'editorial', hiddenGroups: ['editorial'] }, { activeTab: 'all' }],
  [
    { scrollTop: -5, randomSeed: '12', sortField: 'colour' },
    { scrollTop: 0, randomSeed: 0, sortField: 'date' },
  ],
  [{ panelLayout: { left: 20, center: 20, right: 20 } }, { panelLayout: null }],
  [{ groupHeights: { ai: 90, other: 5, default: 'x' } }, { groupHeights: { ai: 90 } }],
  [
    { expandedPaths: 'D:\\', searchScope: null },
    { expandedPaths: [], searchScope: { filename: true } },
  ],
])('puts %o right', (stored, expected) => {
  expect(reload(stored)).toMatchObject(expected);
});
