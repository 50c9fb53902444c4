import { readFile, realpath, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';

/**
 * Whether a drive is away that belongs at the folder or above it, so that what lay there only seems to be gone. Linux
 * keeps the empty folder at which a drive was mounted; elsewhere it goes with the drive, as the source probe notices.
 * Nobody can tell this of a drive that is mounted by hand.
 */
export async function isDriveAway(folder: string): Promise<boolean> {
  return (await findAwayFolders([folder])).has(folder);
}

/** The same for many: those of the folders whose drive is away. */
export async function findAwayFolders(folders: Iterable<string>): Promise<ReadonlySet<string>> {
  const away = process.platform === 'linux' ? await absentMountPoints() : [];
  const found = new Set<string>();
  for (const folder of away.length > 0 ? new Set(folders) : []) {
    const place = await realPlaceOf(folder);
    if (away.some((mountPoint) => `${place}/`.startsWith(`${mountPoint}/`))) found.add(folder);
  }
  return found;
}

async function absentMountPoints(): Promise<string[]> {
  const expected = await mountPointsIn('/etc/fstab');
  const mounted = new Set(expected.length > 0 ? await mountPointsIn('/proc/self/mounts') : []);
  // The others are not looked at on the disk: a server that does not answer would hold that up.
  const unseen = expected.filter((mountPoint) => !mounted.has(mountPoint));
  return (await Promise.all(unseen.map(realPlaceOf))).filter((place) => !mounted.has(place));
}

/** Apart from the root, which is always there. A missing table names none. */
async function mountPointsIn(table: string): Promise<string[]> {
  const lines = (await readFile(table, 'utf8').catch(() => '')).split('\n');
  return lines.flatMap((line) => {
    const [device = '', mountPoint = '', type] = line.trim().split(/\s+/);
    // An automounter keeps watch at the place of a drive, whether that is there or not.
    if (device.startsWith('#') || !/^\/./.test(mountPoint) || type === 'autofs') return [];
    return resolve(mountPoint.replace(/\\([0-7]{3})/g, (_, code) => String.fromCharCode(parseInt(code, 8))));
  });
}

/** Folders that once lay on another disk than the folder around them. */
const drivePlaces = new Set<string>();

/**
 * Whether a drive has gone that was seen at the folder or above it since the program began, however it was mounted. What
 * came to the empty folder that it leaves would be hidden as soon as it is back. Only a clear answer counts: a share that
 * does not answer may still be there.
 */
export async function hasLostDrive(folder: string): Promise<boolean> {
  // There the place goes with the drive.
  if (process.platform === 'win32') return false;
  const places = withFoldersAround(await realPlaceOf(folder));
  const devices = await Promise.all(places.map(deviceOf));
  for (const [index, place] of places.entries()) {
    const [device, deviceAround] = [devices[index], devices[index + 1]];
    if (device === undefined || deviceAround === undefined) continue;
    if (device === deviceAround && drivePlaces.has(place)) return true;
    if (device !== deviceAround) {
      drivePlaces.add(place);
      return false;
    }
  }
  return false;
}

function withFoldersAround(folder: string): string[] {
  const around = dirname(folder);
  return around === folder ? [folder] : [folder, ...withFoldersAround(around)];
}

/** The dot is a look into the folder, for which an automounter brings the drive. */
async function deviceOf(folder: string): Promise<number | undefined> {
  return stat(`${folder}/.`).then(
    ({ dev }) => dev,
    () => undefined,
  );
}

/** Folders on an absent drive do not exist, so links are followed as far as there is something. */
async function realPlaceOf(folder: string): Promise<string> {
  return realpath(folder).catch(async () => join(await realPlaceOf(dirname(folder)), basename(folder)));
}
