/*
 * Checks how a folder's files are narrowed by the chosen filter values and by a search text, which
 * values the filter offers, and how chosen values turn into removable chips. The filter, facet and
 * search cases run on plain records without rendering anything. The expected names keep the order
 * of the input, since neither filtering nor searching sorts.
 */
import { expect, it } from 'vitest';
import { initI18n } from '../../../lib/text/i18n';
import { GRID_VIEW_DEFAULTS, type GridSearchScope } from '../../../lib/view/grid-view-state';
import { NO_FILTER } from '../state/view-state';
import {
  activeFilterChips,
  filterChipLabel,
  filterFacets,
  filterFiles,
  type GridFilter,
  type ListedFile,
  removeFilterChip,
} from './filter';
import { searchFiles } from './in-folder-search';

/**
 * Fields that a test leaves out stay undefined. A file without `metadataComplete` therefore counts
 * as incomplete, just like one where it is null or false.
 */
const file = (name: string, more: Partial<ListedFile> = {}): ListedFile => ({
  name,
  path: `/photos/${name}`,
  size: 1,
  modifiedTime: 1,
  createdTime: 1,
  mediaType: 'photo',
  ...more,
});
const namesOf = (files: ListedFile[]) => files.map(({ name }) => name);

/**
 * 24000 / 1001 is about 23.976 and is rounded to two decimals, which gives the value '23.98' used
 * below. The last video has neither frame rate nor bit rate.
 */
const files = [
  file('ready', { metadataComplete: true }),
  file('unread', { metadataComplete: null }),
  file('raw', { mediaType: 'raw', metadataComplete: false }),
  file('slow', { mediaType: 'video', videoFps: 25, videoBitrate: 50_000_000, metadataComplete: true }),
  file('film', { mediaType: 'video', videoFps: 24000 / 1001, videoBitrate: 120_000_000 }),
  file('unprobed', { mediaType: 'video' }),
];

// A dimension that does not concern a file lets it pass, so photos and raws survive a frame rate.
// The unprobed video has the empty text as its value and fails. Several dimensions must all pass,
// which leaves just the film in the row with two.
it.each<[string, Partial<GridFilter>, string[]]>([
  ['nothing', {}, namesOf(files)],
  ['a media type', { mediaTypes: new Set(['raw', 'video']) }, ['raw', 'slow', 'film', 'unprobed']],
  ['ready', { metadataStatus: new Set(['ready']) }, ['ready', 'slow']],
  ['incomplete', { metadataStatus: new Set(['incomplete']) }, ['unread', 'raw', 'film', 'unprobed']],
  ['a frame rate: photos stay', { videoFps: new Set(['25']) }, ['ready', 'unread', 'raw', 'slow']],
  ['a frame rate among videos', { videoFps: new Set(['23.98']), mediaTypes: new Set(['video']) }, ['film']],
  ['a bit rate', { videoBitrate: new Set(['110+']) }, ['ready', 'unread', 'raw', 'film']],
])('filters by %s', (_, chosen, expected) => {
  expect(namesOf(filterFiles(files, { ...NO_FILTER, ...chosen }))).toEqual(expected);
});

it('offers what the files have', () => {
  // The empty values of the unprobed video are not offered, and 'scheduled' is missing because
  // none of these files has a schedule.
  expect(filterFacets(files)).toEqual({
    mediaTypes: new Set(['photo', 'raw', 'video']),
    metadataStatus: new Set(['ready', 'incomplete']),
    microstockStatus: new Set(['AN', 'A-UNSCHED', 'SN', 'S-UNSCHED', 'GN', 'G-UNSCHED']),
    videoFps: new Set(['25', '23.98']),
    videoBitrate: new Set(['50-80', '110+']),
    scheduledStatus: new Set(['unscheduled']),
  });
});

it('lists what is chosen in a fixed order, each to be taken away', () => {
  const { t } = initI18n();
  // The values are given out of order on purpose. Sorted as text, '100' would come before '25' and
  // '110+' before '<50'; the chips must follow the numbers and the buckets instead.
  const filter: GridFilter = {
    ...NO_FILTER,
    videoBitrate: new Set(['110+', '<50', '80-110']),
    videoFps: new Set(['100', '25']),
    metadataStatus: new Set(['ready']),
    mediaTypes: new Set(['video', 'photo']),
  };
  const chips = activeFilterChips(filter);
  expect(chips.map((chip) => filterChipLabel(chip, t))).toEqual([
    ...['Photo', 'Video', 'Ready', '25 fps', '100 fps', '<50 Mbps', '80-110 Mbps', '110+ Mbps'],
  ]);
  // Each removal returns a new record, so taking away one chip after another ends at the empty
  // filter, while the original still has its two frame rates.
  expect(chips.reduce(removeFilterChip, filter)).toEqual(NO_FILTER);
  expect(filter.videoFps.size).toBe(2);
});

// The text is matched as typed, spaces included: ' lake' is found in 'On a lake', but 'lake ' is
// not, as the title ends there. A text of nothing but spaces does not search at all and returns
// every file, even with no field switched on.
it.each<[string, (keyof GridSearchScope)[], string[]]>([
  ['LAKE', ['filename'], ['lake.jpg']],
  ['lake', ['keywords'], ['dawn.jpg']],
  ['lake', ['title', 'filename'], ['lake.jpg', 'boat.jpg']],
  [' lake', ['title'], ['boat.jpg']],
  ['lake ', ['title'], []],
  // One field ends before the next begins, and so does each keyword.
  ['lakesunrise', ['keywords'], []],
  ['   ', [], ['lake.jpg', 'dawn.jpg', 'boat.jpg', 'pending.jpg']],
  ['lake', [], []],
  ["fisherman's close-up, Zürich", ['description'], ['boat.jpg']],
  ['İzmir', ['keywords'], ['dawn.jpg']],
])('searches for "%s" in %j', (query, fields, expected) => {
  const folder = [
    file('lake.jpg', { title: '', description: '', keywords: [] }),
    file('dawn.jpg', { title: 'Dawn', description: '', keywords: ['Blue Lake', 'sunrise', 'izmir'] }),
    // As Macs write an accent, and language models the other signs.
    file('boat.jpg', {
      title: 'On a lake',
      description: 'Fisherman’s close\u2011up, Zu\u0308rich',
      keywords: [],
    }),
    // Its details are still to come.
    file('pending.jpg'),
  ];
  // The defaults are copied before fields are switched on, or one row would change the scope of
  // the next. With `filename` off, a row that names no field finds nothing.
  const scope = { ...GRID_VIEW_DEFAULTS.searchScope, filename: false };
  for (const field of fields) scope[field] = true;
  expect(namesOf(searchFiles(folder, query, scope))).toEqual(expected);
});
