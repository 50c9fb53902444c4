import { expect, it } from 'vitest';
import type { FolderGroup } from '../../../common/library/search';
import type { GridFile } from '../workspace/lists/grid-file';
import { detailsKept } from './hit-details';
import type { HitOrder, Hits } from './hits';
import { orderFolderGroups, pageCount, pageFiles, rangeSelectFolderGroups, visibleHits } from './hits';

const hits: Hits = {
  paths: ['/b/z.jpg', '/a/y.mp4', '/b/x.jpg', '/a/w.jpg', '/a/deep/v.jpg'],
  folderGroups: [],
  sortKeys: [20, 50, 10, 50, 30],
  metadataComplete: [true, null, false, true, true],
};

it.each<[string, HitOrder, string[], string[], string]>([
  ['everything as it was found', 'found', [], [], 'z y x w v'],
  ['the newest first; equal ones keep their order', 'newest', [], [], 'y w v z x'],
  ['the oldest first', 'oldest', [], [], 'x z v y w'],
  ['chosen folders by name, without those below them', 'found', ['/a', '/b'], [], 'w x y z'],
  ['chosen folders by the dates of their own files', 'newest', ['/b'], [], 'z x'],
  ['nothing that is gone', 'newest', [], ['/a/y.mp4', '/b/z.jpg'], 'w v x'],
])('shows %s', (_, order, selected, missing, names) => {
  const selectedFolders = new Set(selected);
  const visible = visibleHits({ hits, selectedFolders, missingPaths: new Set(missing), order });
  expect(visible.map((at) => /(\w)\.\w+$/.exec(hits.paths[at]!)?.[1]).join(' ')).toBe(names);
});

it.each([
  [0, 1000, 1],
  [1000, 1000, 1],
  [1234, 1000, 2],
  [1234, 0, 1],
])('%i hits, %i a page, fill %i', (count, size, pages) => {
  expect(pageCount(count, size)).toBe(pages);
});

it('knows of each file on the page what there is to know', () => {
  const read = { path: '/a/w.jpg', name: 'w.jpg', __state: 'enriched' } as GridFile;
  const page = {
    hits,
    visible: [0, 1, 2, 3],
    renderPage: 2,
    renderPageSize: 2,
    details: new Map([[read.path, read]]),
    unreadable: new Set(['/b/x.jpg', '/a/w.jpg']),
  };
  expect(pageFiles(page)).toEqual([
    expect.objectContaining({ name: 'x.jpg', __state: 'error', metadataComplete: false, modifiedTime: 10 }),
    read,
  ]);
  const first = pageFiles({ ...page, renderPage: 1 });
  expect(first[1]).toMatchObject({ name: 'y.mp4', __state: 'pending', mediaType: 'video' });
  // A tile renders again for every new object.
  expect(pageFiles({ ...page, renderPage: 1 })[1]).toBe(first[1]);
});

it('knows where a hit stands at the agencies without reading it, and believes the newest list', () => {
  const none = [null];
  const found: Hits = {
    paths: ['/a/w.jpg'],
    folderGroups: [],
    submitEligibility: {
      adobeStatus: [3],
      shutterstockStatus: [0],
      gettyStatus: [2],
      adobeApproval: ['approved'],
      shutterstockApproval: none,
      gettyApproval: none,
      ssDataCatalogMediaType: none,
      editorial: [false],
      aiGenerated: [true],
      illustration: [false],
      mediaType: ['photo'],
      scheduled: none,
      untrackedUploads: [['pond5']],
      ftpUploads: none,
      agencyDates: none,
    },
  };
  const facts = {
    adobeStatus: 3,
    adobeApproval: 'approved',
    msStatus: 3,
    aiGenerated: true,
    untrackedUploads: ['pond5'],
  };
  const page = { hits: found, visible: [0], renderPage: 1, renderPageSize: 0, unreadable: new Set<string>() };
  expect(pageFiles({ ...page, details: new Map() })).toMatchObject([facts]);

  const readEarlier = new Map([['/a/w.jpg', { title: 'Lake', adobeStatus: 0 } as GridFile]]);
  expect(pageFiles({ ...page, details: detailsKept(readEarlier, found) })).toMatchObject([
    { ...facts, title: 'Lake' },
  ]);
});

it('lists folders by content type, and within one by path or as the server counted them', () => {
  const group = (folder: string, contentType: FolderGroup['contentType']) => ({
    folder,
    contentType,
    count: 1,
  });
  const groups = [
    group('/c', 'default'),
    group('/a', 'default'),
    group('/b', 'editorial'),
    group('/0', 'ai'),
  ];
  const order = (byPath: boolean) => orderFolderGroups(groups, byPath).map(({ folder }) => folder);
  expect(order(false)).toEqual(['/c', '/a', '/b', '/0']);
  expect(order(true)).toEqual(['/0', '/a', '/c', '/b']);
});

const GROUPS = ['a', 'b', 'c', 'd', 'e'].map((folder) => ({ folder }));
const IGNORED = new Set(['c']);

it.each([
  ['e', 'b', ['b', 'd', 'e']],
  ['b', 'e', ['b', 'd', 'e']],
  ['b', 'c', ['b']],
  ['c', 'e', ['e']],
  ['gone', 'b', ['b']],
  ['gone', 'c', []],
  ['b', 'gone', ['b']],
])('a click with Shift chooses the folders from %s to %s', (anchor, target, folders) => {
  expect([...rangeSelectFolderGroups(anchor, target, GROUPS, IGNORED)]).toEqual(folders);
});
