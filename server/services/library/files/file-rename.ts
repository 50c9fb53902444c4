import { basename, dirname, join, resolve } from 'node:path';
import { sanitizeFilename, splitExtension } from '../../../../common/library/file-names';
import { normalizePathsEqual } from '../../../../common/paths';
import { cleanName } from '../../../lib/usable-names';
import { isSameEntry, isTaken, renameEntry, renameFile } from './file-transfer';
import { findAvailablePath, isTakenPlace } from './free-places';

export interface RenamePlan {
  newPath: string;
  /** Only letter case changes, and the volume takes both names for one file. */
  isSameFile: boolean;
}

/** What becomes of a file that the user gives a new name: an error sentence, nothing, or a rename. */
export async function planRename(
  oldPath: string,
  newName: string,
): Promise<{ error: string } | 'unchanged' | RenamePlan> {
  const name = cleanName(newName).trim();
  if (name === '') return { error: 'Invalid file name' };

  const safeName = sanitizeFilename(name);
  const { base, extension } = splitExtension(name);
  if (safeName !== base + extension.toLowerCase()) {
    return {
      error: `File name contains characters not allowed by stock agencies. Suggested: "${safeName}"`,
    };
  }

  const newPath = join(dirname(oldPath), safeName);
  if (newPath === oldPath) return 'unchanged';
  const isSameFile =
    normalizePathsEqual(resolve(oldPath), resolve(newPath)) && (await isSameEntry(oldPath, newPath));
  if (isSameFile) return { newPath, isSameFile };
  if (await isTakenPlace(newPath, oldPath)) return { error: takenText(safeName) };
  return { newPath: await findAvailablePath(dirname(oldPath), safeName, oldPath), isSameFile };
}

export async function carryOutRename(oldPath: string, { newPath, isSameFile }: RenamePlan): Promise<void> {
  if (isSameFile) return renameEntry(oldPath, newPath);
  await renameFile(oldPath, newPath).catch((error) => {
    throw isTaken(error) ? new Error(takenText(basename(newPath))) : error;
  });
}

function takenText(name: string): string {
  return `A file named "${name}" already exists in this folder`;
}
