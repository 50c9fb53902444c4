import { basename, dirname, join, resolve } from 'node:path';
import { sanitizeFilename, splitExtension } from '../../../../common/library/file-names';
import { pathKey } from '../../../lib/path-key';
import { createKeyedQueue } from '../../../lib/turns/one-flight';
import { relocate } from '../../../services/library/files/file-operations';
import { carryOutRename, type RenamePlan } from '../../../services/library/files/file-rename';
import { isSameEntry, pathExists } from '../../../services/library/files/file-transfer';
import { broadcastFolderChanged } from '../../../services/status-controller/broadcast';

/** The runs of three agencies may hold the same file. The first renames it; the others must find it again. */
const renamedTo = new Map<string, string>();

/** One rename at a time in a folder, or two files could choose the same free name. */
const folders = createKeyedQueue();

/**
 * Gives a file the name that agencies accept, and answers its path afterwards. All that is stored about it follows.
 * When it fails, the file and its rows are as they were.
 */
export function sanitizeAndRenameFile(filePath: string): Promise<string> {
  if (!needsNewName(filePath)) return Promise.resolve(filePath);
  return folders.run(pathKey(dirname(filePath)), async () => {
    const current = await follow(filePath);
    if (current !== filePath) return current;
    const plan = await planSafeName(filePath);
    await relocate(filePath, plan.newPath, async () => {
      await carryOutRename(filePath, plan);
      return 'moved';
    });
    renamedTo.set(resolve(filePath), plan.newPath);
    broadcastFolderChanged(dirname(filePath));
    return plan.newPath;
  });
}

/** Where a file is that may have got its safe name in this session. Waits for a rename that is under way. */
export function currentPathOf(filePath: string): Promise<string> {
  if (!needsNewName(filePath)) return Promise.resolve(filePath);
  return folders.run(pathKey(dirname(filePath)), () => follow(filePath));
}

function needsNewName(filePath: string): boolean {
  const name = basename(filePath);
  return !name.startsWith('._') && sanitizeFilename(name) !== name;
}

/** A new file at the old path is itself. */
async function follow(filePath: string): Promise<string> {
  const renamed = renamedTo.get(resolve(filePath));
  return renamed && !(await pathExists(filePath)) ? renamed : filePath;
}

async function planSafeName(filePath: string): Promise<RenamePlan> {
  const { base, extension } = splitExtension(sanitizeFilename(basename(filePath)));
  for (let number = 0; ; number += 1) {
    // Made safe once more: "a_" and "_1" give a name that the next run would change again.
    const name = number === 0 ? base + extension : sanitizeFilename(`${base}_${number}${extension}`);
    const newPath = join(dirname(filePath), name);
    if (!(await pathExists(newPath))) return { newPath, isSameFile: false };
    if (pathKey(newPath) === pathKey(filePath) && (await isSameEntry(filePath, newPath))) {
      return { newPath, isSameFile: true };
    }
  }
}
