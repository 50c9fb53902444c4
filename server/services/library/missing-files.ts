import { readdirSync, statSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { sanitizeFilename } from '../../../common/file-names';

/** What one scan has seen on disk. Each folder is looked at once, however many files it should hold. */
export interface ExistenceCache {
  folderExists(folder: string): boolean;
  /** False also for a folder that is there but keeps its contents to itself: then nothing is known of its files. */
  isListable(folder: string): boolean;
  /** The names in lower case; none when the folder cannot be listed. */
  listing(folder: string): ReadonlySet<string>;
  fileExists(filePath: string): boolean;
}

export function createExistenceCache(): ExistenceCache {
  const exists = new Map<string, boolean>();
  const listings = new Map<string, ReadonlySet<string> | null>();

  function readListing(folder: string): ReadonlySet<string> | null {
    let names = listings.get(folder);
    if (names === undefined) {
      names = readNames(folder);
      listings.set(folder, names);
    }
    return names;
  }

  const listing = (folder: string) => readListing(folder) ?? new Set<string>();
  return {
    folderExists(folder) {
      let found = exists.get(folder);
      if (found === undefined) {
        found = isThere(folder);
        exists.set(folder, found);
      }
      return found;
    },
    isListable: (folder) => readListing(folder) !== null,
    listing,
    fileExists: (filePath) => listing(dirname(filePath)).has(basename(filePath).toLowerCase()),
  };
}

/** The names that a file may have been given when it was made safe for the agencies. */
export function safeNamesOf(name: string): string[] {
  // An earlier rule turned hyphens into underscores too.
  const candidates = [sanitizeFilename(name), sanitizeFilename(name.replaceAll('-', '_'))];
  return candidates.filter((candidate) => candidate !== name);
}

/** Whether a missing file, whose folder is there, only got its agency-safe name. */
export function isRenameVictim(filePath: string, cache: ExistenceCache): boolean {
  const names = cache.listing(dirname(filePath));
  return safeNamesOf(basename(filePath)).some((name) => names.has(name.toLowerCase()));
}

/** Only a clear "not found" counts as gone; a folder that may not be looked at is there. */
function isThere(folder: string): boolean {
  try {
    return statSync(folder, { throwIfNoEntry: false }) !== undefined;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOTDIR';
  }
}

function readNames(folder: string): ReadonlySet<string> | null {
  try {
    return new Set(readdirSync(folder).map((name) => name.toLowerCase()));
  } catch {
    return null;
  }
}
