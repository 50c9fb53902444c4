import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { submitFileKey } from '../../../../common/jobs/submit-file-key';
import { folderKey, isKeyAtOrUnder } from '../../../../common/paths';
import { placeOfDeleted } from '../../storage/moved-files';

/** Gives the new path of what was moved, and nothing for what was not. */
export type Rebase = (path: string) => string | undefined;

/** A folder and the files that are named in it, by full paths or bare names, at their new places. */
export function follow(rebase: Rebase, movedName: string, oldFolder: string, entries: string[]) {
  const folder = rebase(oldFolder) ?? oldFolder;
  const files = entries.map((file) => {
    if (folder === oldFolder && !file.toLowerCase().includes(movedName)) return file;
    if (isAbsolute(file)) return rebase(file) ?? file;
    // A bare name counts from the folder. When the file has left that, only its full path still finds it.
    const moved = rebase(join(oldFolder, file)) ?? join(oldFolder, file);
    return relative(folder, dirname(moved)) === '' ? basename(moved) : moved;
  });
  return { folder, files };
}

/** The same files, of which those with these keys are gone. These get a path that no new file takes. */
export function markGone(gone: ReadonlySet<string>, folder: string, entries: readonly string[]): string[] {
  return entries.map((file) =>
    gone.has(submitFileKey(folder, file)) ? placeOfDeleted(resolve(folder, file)) : file,
  );
}

/** However the path is spelled. */
function rebaser(oldPath: string, newPath: string): Rebase {
  const oldKey = folderKey(oldPath);
  const depth = segmentsOf(oldPath).length;
  return (path) => {
    if (!isKeyAtOrUnder(folderKey(path), oldKey)) return undefined;
    return join(newPath, ...segmentsOf(path).slice(depth));
  };
}

/** Only for paths that are spelled like the old one: another file or folder beside it has that name, too. */
function exactRebaser(oldPath: string, newPath: string): Rebase {
  const old = resolve(oldPath);
  return (path) => {
    const way = relative(old, path);
    return way.startsWith('..') || isAbsolute(way) ? undefined : join(newPath, way);
  };
}

export function rebaserOf(oldPath: string, newPath: string, hasCaseTwin = false): Rebase {
  return (hasCaseTwin ? exactRebaser : rebaser)(oldPath, newPath);
}

/** Every path that is or lies in what was moved holds this, unless it counts from a folder that moved too. */
export function nameOf(path: string): string {
  return segmentsOf(path).at(-1)?.toLowerCase() ?? '';
}

/** The same for a search in JSON. */
export function jsonNameOf(path: string): string {
  return JSON.stringify(nameOf(path)).slice(1, -1);
}

function segmentsOf(path: string): string[] {
  return path.split(/[\\/]+/).filter((segment) => segment !== '');
}
