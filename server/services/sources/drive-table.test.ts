import { describe, expect, test } from 'vitest';
import {
  type DriveKind,
  isNetworkStylePath,
  isPlaceableRoot,
  kindOfRoot,
  parseMountTable,
  parseWindowsDriveList,
} from './drive-table';

describe('on Windows', () => {
  const table = parseWindowsDriveList(
    'C:\\|Fixed\r\ne:\\|Removable\r\n\r\nZ:\\|Network\r\nX:\\|NoRootDirectory\r\nWARNING: C:\\|Fixed\r\n',
  );

  test('reads the drive list', () => {
    expect(Object.fromEntries(table)).toEqual({ C: 'local', E: 'local', Z: 'network', X: 'unknown' });
  });

  test.each<[string, DriveKind, boolean]>([
    ['c:/Photos', 'local', true],
    ['\\\\?\\C:\\Photos', 'local', true],
    ['\\\\.\\Z:\\x', 'network', true],
    ['Q:\\', 'unknown', true],
    ['\\\\NAS\\Photos', 'network', false],
    ['//NAS/Photos', 'network', false],
    ['\\\\?\\unc\\NAS\\Photos', 'network', false],
    ['\\\\?\\Volume{1}\\x', 'unknown', false],
  ])('%s is %s', (root, kind, placeable) => {
    expect([kindOfRoot(root, 'win32', table), isPlaceableRoot(root, 'win32')]).toEqual([kind, placeable]);
  });
});

describe('on a Mac', () => {
  const table = parseMountTable(`/dev/disk3s1s1 on / (apfs, sealed, local, read-only, journaled)
map auto_home on /System/Volumes/Data/home (autofs, automounted, nobrowse)
//me@nas/photos on /Volumes/Photo Share (old) (smbfs, nodev, nosuid, mounted by me)
/dev/disk5s1 on /Volumes/Über (exfat, Local, nodev)
nonsense`);

  test('reads mount points with blanks and brackets whole', () => {
    expect(table.map((entry) => entry.mountPoint)).toEqual([
      '/',
      '/System/Volumes/Data/home',
      '/Volumes/Photo Share (old)',
      '/Volumes/Über',
    ]);
  });

  test.each<[string, DriveKind]>([
    ['/users/ME/pictures', 'local'],
    ['/volumes/photo share (OLD)/2024', 'network'],
    ['/Volumes/Über/x'.normalize('NFD'), 'local'],
    ['/Volumes/USB', 'unknown'],
    ['/Volumes', 'local'],
    ['/System/Volumes/Data/home/x', 'unknown'],
    ['relative', 'unknown'],
  ])('%s is %s', (root, kind) => {
    expect(kindOfRoot(root, 'darwin', table)).toBe(kind);
  });
});

test.each([
  ['\\\\NAS\\Photos', true],
  ['\\\\?\\UNC\\NAS\\Photos', true],
  ['\\\\?\\C:\\Photos', false],
  ['/volumes/nas', true],
  ['/home/me', false],
])('the spelling of %s suggests a share: %s', (root, expected) => {
  expect(isNetworkStylePath(root)).toBe(expected);
});
