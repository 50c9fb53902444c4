import { basename, join, resolve } from 'node:path';
import { splitExtension } from '../../../../common/library/file-names';
import type { FileCopyResult } from '../../../../common/library/operation-results';
import { errorText } from '../../../lib/error-text';
import { withFileLock } from '../../../lib/turns/file-lock';
import { isInsideWorkspace } from '../../sources/workspace-path';
import { rememberCopy } from '../../storage/moved-files';
import { copyFile, isTaken } from './file-transfer';
import { arriveAt, isFreePlace } from './free-places';

/** Copies files into a folder, each under a free name. The index learns of them from the watcher. */
export async function copyFiles(files: readonly string[], folder: string): Promise<FileCopyResult> {
  const result: FileCopyResult = { copied: [], errors: [] };
  for (const file of files) {
    try {
      if (!isInsideWorkspace(file)) throw new Error('Not within a registered workspace');
      result.copied.push(await copyInto(folder, resolve(file)));
    } catch (error) {
      result.errors.push({ file, error: errorText(error) });
    }
  }
  return result;
}

async function copyInto(folder: string, file: string): Promise<string> {
  for (;;) {
    const target = await findCopyPath(folder, basename(file));
    try {
      // Metadata that is just being written would make the file change under the copy.
      await arriveAt(target, () => withFileLock(file, () => copyFile(file, target)));
      rememberCopy(target);
      return target;
    } catch (error) {
      // Another request can take a free name first; then the next one is looked for.
      if (!isTaken(error)) throw error;
    }
  }
}

/** The name itself, then with "_copy", "_copy_2" and so on. */
async function findCopyPath(folder: string, name: string): Promise<string> {
  const { base, extension } = splitExtension(name);
  let path = join(folder, name);
  for (let count = 1; !(await isFreePlace(path)); count++) {
    path = join(folder, `${base}_copy${count > 1 ? `_${count}` : ''}${extension}`);
  }
  return path;
}
