import { basename, dirname, join } from 'node:path';
import { sanitizeFilename, splitExtension } from '../../../../common/library/file-names';
import { pathKey } from '../../../lib/path-key';
import { createKeyedQueue } from '../../../lib/turns/one-flight';
import { relocate } from '../../../services/library/files/file-operations';
import { carryOutRename, type RenamePlan } from '../../../services/library/files/file-rename';
import { isSameEntry, pathExists } from '../../../services/library/files/file-transfer';
import { isFreePlace } from '../../../services/library/files/free-places';
import { isUserEntry } from '../../../services/sources/scanner';
import { broadcastFolderChanged } from '../../../services/status-controller/broadcast';
import { type Holder, hasLeft, isStillHeld, placeOfLastToLeave } from '../../../services/storage/moved-files';

/** One rename at a time in a folder, or two files could choose the same free name. */
const folders = createKeyedQueue();

/**
 * Gives a file the name that agencies accept, and answers its path afterwards. All that is stored about it follows.
 * When it fails, the file and its rows are as they were. A path that the holder's file has left stays as it is.
 */
export function sanitizeAndRenameFile(filePath: string, holder: Holder): Promise<string> {
  if (!needsNewName(filePath)) return Promise.resolve(filePath);
  return folders.run(pathKey(dirname(filePath)), async () => {
    const current = await follow(filePath);
    if (current !== filePath || hasLeft(holder, filePath)) return current;
    const plan = await planSafeName(filePath);
    await relocate(filePath, plan.newPath, async () => {
      await carryOutRename(filePath, plan);
      return 'moved';
    });
    broadcastFolderChanged(dirname(filePath));
    return plan.newPath;
  });
}

/** Where a file is that may have got its safe name just now. Waits for a rename that is under way. */
export function currentPathOf(filePath: string): Promise<string> {
  if (!needsNewName(filePath)) return Promise.resolve(filePath);
  return folders.run(pathKey(dirname(filePath)), () => follow(filePath));
}

function needsNewName(filePath: string): boolean {
  const name = basename(filePath);
  return isUserEntry(name) && sanitizeFilename(name) !== name;
}

/** The runs of three agencies may hold the same file: the first renames it. A new file at the old path is itself. */
async function follow(filePath: string): Promise<string> {
  const place = placeOfLastToLeave(filePath);
  if (!place || pathKey(dirname(place)) !== pathKey(dirname(filePath))) return filePath;
  return needsNewName(place) || isStillHeld(place) || (await pathExists(filePath)) ? filePath : place;
}

async function planSafeName(filePath: string): Promise<RenamePlan> {
  const { base, extension } = splitExtension(sanitizeFilename(basename(filePath)));
  for (let number = 0; ; number += 1) {
    // Made safe once more: "a_" and "_1" give a name that the next run would change again.
    const name = number === 0 ? base + extension : sanitizeFilename(`${base}_${number}${extension}`);
    const newPath = join(dirname(filePath), name);
    if (isStillHeld(newPath)) continue;
    if (await isFreePlace(newPath, filePath)) return { newPath, isSameFile: false };
    if (pathKey(newPath) === pathKey(filePath) && (await isSameEntry(filePath, newPath))) {
      return { newPath, isSameFile: true };
    }
  }
}
