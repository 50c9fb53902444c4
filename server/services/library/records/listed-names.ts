import { readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/*
 * Disks in Apple's old format give an "é" back as an "e" and an accent. To the index these are two names, so what is
 * stored about a file or folder has to follow it to the one that listings give.
 */

export interface NewName {
  /** The folders around it are spelled as they are listed. */
  given: string;
  listed: string;
  isFolder: boolean;
}

/** The path as the folder around it lists it. */
export async function listedPath(path: string, readListing = listingOf): Promise<string> {
  const name = basename(path);
  if (name === name.normalize('NFD')) return path;
  const { names, byForm } = await readListing(dirname(path));
  return names.has(name) ? path : join(dirname(path), byForm.get(name.normalize()) ?? name);
}

/** Which of these have another name than they were given. Expects folders before what is in them. */
export async function findNewNames(paths: {
  folders: readonly string[];
  files?: readonly string[];
}): Promise<NewName[]> {
  const listings = new Map<string, Promise<Listing>>();
  const readListing = (folder: string) => {
    const listing = listings.get(folder) ?? listingOf(folder);
    listings.set(folder, listing);
    return listing;
  };
  const places = new Map<string, string>();
  const found: NewName[] = [];
  const look = async (path: string, isFolder: boolean) => {
    const given = join(places.get(dirname(path)) ?? dirname(path), basename(path));
    const listed = await listedPath(given, readListing);
    if (listed !== given) found.push({ given, listed, isFolder });
    if (isFolder) places.set(path, listed);
  };
  for (const folder of paths.folders) await look(folder, true);
  for (const file of paths.files ?? []) await look(file, false);
  return found;
}

interface Listing {
  names: ReadonlySet<string>;
  /** By the form that is the same for all spellings. */
  byForm: ReadonlyMap<string, string>;
}

async function listingOf(folder: string): Promise<Listing> {
  const names = await readdir(folder).catch(() => []);
  return { names: new Set(names), byForm: new Map(names.map((name) => [name.normalize(), name])) };
}
