import { realpath, stat } from 'node:fs/promises';
import { dirname, resolve, sep } from 'node:path';
import { getAppDataDir } from '../../lib/app-data-dir';

/**
 * The data folder holds the database, the key of the certificate and the agencies' cookies. It is never part of the
 * library, also when a workspace lies above it.
 */

/** By the spelling alone, without a look at any disk. */
export function isInDataFolder(path: string): boolean {
  return (spelling(path) + sep).startsWith(spelling(getAppDataDir()) + sep);
}

/** Whether the folder lies on the disk for which everybody waits who reads the database. */
export async function isOnDataDisk(folder: string): Promise<boolean> {
  const [disk, ownDisk] = await Promise.all(
    [folder, getAppDataDir()].map((path) => stat(path).catch(() => undefined)),
  );
  return disk !== undefined && disk.dev === ownDisk?.dev;
}

/** Makes a test that also sees through links and other names of one folder. It remembers what it has looked at. */
export async function createDataFolderTest(): Promise<(path: string) => Promise<boolean>> {
  const own = await identityOf(getAppDataDir());
  const known = new Map<string, Promise<boolean>>();
  const isInside = (real: string): Promise<boolean> => {
    const parent = dirname(real);
    const answer =
      known.get(real) ??
      identityOf(real).then((identity) => identity === own || (parent !== real && isInside(parent)));
    known.set(real, answer);
    return answer;
  };
  const leadsInside = async (path: string): Promise<boolean> => {
    const real = await realpath(path).catch(() => undefined);
    if (real !== undefined) return isInside(real);
    // What is not there yet would be made in its folder.
    return dirname(path) !== path && leadsInside(dirname(path));
  };
  return async (path) => {
    if (own === undefined) return false;
    // The disk and `resolve` understand "link/.." differently.
    return (await leadsInside(resolve(path))) || (path.includes('..') && leadsInside(path));
  };
}

/** Whether the data folder would go along if this folder moved. */
export async function holdsDataFolder(folder: string): Promise<boolean> {
  const identity = await identityOf(folder);
  if (identity === undefined) return false;
  const data = resolve(getAppDataDir());
  for (let above of [data, await realpath(data).catch(() => data)]) {
    for (; dirname(above) !== above; above = dirname(above)) {
      if ((await identityOf(above)) === identity) return true;
    }
  }
  return false;
}

/** On Linux, "Corvalo" beside it is a folder of the user's. */
function spelling(path: string): string {
  return process.platform === 'linux' ? resolve(path) : resolve(path).toLowerCase();
}

async function identityOf(path: string): Promise<string | undefined> {
  const stats = await stat(path, { bigint: true }).catch(() => undefined);
  if (!stats) return undefined;
  // Some network shares number nothing.
  return stats.ino === 0n ? spelling(await realpath(path).catch(() => path)) : `${stats.dev}:${stats.ino}`;
}
