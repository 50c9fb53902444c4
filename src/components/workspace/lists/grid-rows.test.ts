/*
 * Checks the layout arithmetic of the grid: how wide its tiles are, which rows the groups become,
 * and which files a dragged rectangle covers. The lasso cases chain these steps, from rows to
 * placed rows to paths.
 */
import { expect, test } from 'vitest';
import type { GridFile } from './grid-file';
import { buildRows, gridGeometry, pathsInRectangle, placeRows, thumbSizeForColumns } from './grid-rows';

const filesOf = (folder: string, count: number) =>
  Array.from({ length: count }, (_, at) => ({ path: `${folder}/${at}` }) as GridFile);

// Cell and picture differ by 16 wherever both are given, as in 200 and 184. Six locked columns in
// 400 would be under 67 wide each, so the grid falls back to five of 80.
test.each([
  ['free', 1000, 180, undefined, { columns: 5, cellWidth: 200, pictureSide: 184, tileRowHeight: 223 }],
  ['locked, but too narrow', 400, 180, 6, { columns: 5, cellWidth: 80, pictureSide: 64, tileRowHeight: 96 }],
  ['locked', 1200, 180, 3, { columns: 3, cellWidth: 400, pictureSide: 384, tileRowHeight: 446 }],
  ['narrower than a tile', 90, 180, undefined, { columns: 1, cellWidth: 90 }],
  ['not measured yet', 0, 180, 6, { columns: 1, cellWidth: 196, pictureSide: 180 }],
])('tiles of a grid that is %s', (_, width, thumbSize, lockedCount, expected) => {
  expect(gridGeometry(width, thumbSize, lockedCount)).toMatchObject(expected);
});

// The reverse calculation: 1000 / 5 - 16 is 184. A single tile would get 984 and is held at 512,
// while ten in 300 would get 14 and are raised to 64.
test.each([
  [1000, 5, 184],
  [1000, 1, 512],
  [300, 10, 64],
  [0, 5, 64],
])('a width of %i for %i tiles gives thumbnails of %i', (width, count, size) => {
  expect(thumbSizeForColumns(width, count)).toBe(size);
});

test('several groups get headings with a line between them, a single one gets none', () => {
  const groups = ['/a', '/b'].map((folder) => ({ folder, count: 3, files: filesOf(folder, 3) }));
  // Tile rows are reduced to their number of files, so three files in two columns read as 2, 1.
  const kinds = buildRows(groups, 2).map((row) => (row.kind === 'tiles' ? row.files.length : row.kind));
  expect(kinds).toEqual(['header', 2, 1, 'separator', 'header', 2, 1]);
  expect(buildRows(groups.slice(0, 1), 2)).toHaveLength(2);
  expect(buildRows([{ folder: '', count: 0, files: [] }], 2)).toEqual([]);
});

test.each([
  ['the margin of a cell', { x: 195, y: 10, width: 10, height: 5 }, ['/0', '/1']],
  ['two rows', { x: 0, y: 200, width: 10, height: 30 }, ['/0', '/3']],
  ['cells without a file', { x: 150, y: 230, width: 400, height: 10 }, ['/3', '/4']],
  ['edges that only touch', { x: 200, y: 223, width: 200, height: 10 }, ['/4']],
  ['nothing', { x: 450, y: 300, width: 10, height: 10 }, []],
])('a lasso over %s', (_, area, paths) => {
  // Three columns of 200 and rows of 223 put /3 and /4 in the second row, with its third cell
  // empty. The rectangle from x 200 to 400 and from y 223 meets its neighbours at their edges
  // alone, and so takes just /4.
  const rows = buildRows([{ folder: '', count: 5, files: filesOf('', 5) }], 3);
  expect([...pathsInRectangle(placeRows(rows, 223), 200, area)]).toEqual(paths);
});
