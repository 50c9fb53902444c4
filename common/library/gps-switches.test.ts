import { expect, it } from 'vitest';
import { gpsEnabledForFolder, resolveZoom } from './gps-switches';

it.each([
  [' True ', false, true],
  ['FALSE', true, false],
  ['yes', true, true],
  ['yes', false, false],
  ['', true, true],
  [undefined, false, false],
])('the folder switch %j over the global %s gives %s', (flag, globalEnabled, expected) => {
  expect(gpsEnabledForFolder(flag, globalEnabled)).toBe(expected);
});

it.each([
  ['12', '8', 12],
  [' 12 ', null, 12],
  ['20', '8', 8],
  ['2', '8', 8],
  ['abc', undefined, 6],
  [undefined, '19', 6],
  ['3', null, 3],
  ['18', null, 18],
  ['6.5', '8', 6],
  ['', '7x', 7],
])('the folder zoom %j and the setting %j give %s', (folderZoom, storedZoom, expected) => {
  expect(resolveZoom(folderZoom, storedZoom, 6)).toBe(expected);
});
