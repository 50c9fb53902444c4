import { dirname, join } from 'node:path';
import type { BrowsedFolder, FolderEntry } from '../../../../common/library/records';
import { readEntries } from '../../../lib/entries';
import { getWindowsDrives } from '../../machine/native-pickers';
import { isUserEntry } from '../../sources/scanner';
import { isInDataFolder } from '../../storage/data-folder';

/* Ways through the folders of this computer that look at nothing but folders. */

const collator = new Intl.Collator();

/** What a folder holds, for choosing one; without a path, the place where the user starts. */
export async function browseFolders(path?: string): Promise<BrowsedFolder> {
  if (path) {
    const parent = dirname(path);
    return { current: path, parent: parent === path ? null : parent, folders: await listSubfolders(path) };
  }
  if (process.platform === 'win32') {
    const drives = await getWindowsDrives();
    return { current: '', parent: null, folders: drives.map((drive) => ({ name: drive, path: drive })) };
  }
  const home = process.env.HOME || '/';
  const folders = (await listSubfolders(home)).filter((folder) => !folder.name.startsWith('.'));
  return { current: home, parent: dirname(home), folders };
}

/**
 * The folder, whether or not it exists, and all folders below it, as many levels deep. Those that cannot be read
 * are passed over.
 */
export async function listFolderTree(
  folderPath: string,
  depth = Number.POSITIVE_INFINITY,
): Promise<string[]> {
  const paths = [folderPath];
  const walk = async (folder: string, levels: number): Promise<void> => {
    if (levels <= 0) return;
    const subfolders = (await readSubfolders(folder).catch(() => [])).map((entry) => entry.path);
    for (const subfolder of subfolders) paths.push(subfolder);
    await Promise.all(subfolders.map((subfolder) => walk(subfolder, levels - 1)));
  };
  await walk(folderPath, depth);
  return paths;
}

async function listSubfolders(folder: string): Promise<FolderEntry[]> {
  return (await readSubfolders(folder)).sort((a, b) => collator.compare(a.name, b.name));
}

/** In the order of the file system. Links to folders are none, nor is what the user never sees. */
export async function readSubfolders(folder: string): Promise<FolderEntry[]> {
  const entries = await readEntries(folder);
  return entries
    .filter((entry) => entry.isDirectory() && isUserEntry(entry.name))
    .map(({ name }) => ({ name, path: join(folder, name) }))
    .filter(({ path }) => !isInDataFolder(path));
}
