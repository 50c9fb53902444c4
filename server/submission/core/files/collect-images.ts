import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { hasExtension, SUPPORTED_EXTENSIONS } from '../pipeline-shared';

/**
 * The files of these extensions at any depth, a folder's own before those below it. It skips no name of its own
 * accord, follows no link and never fails: a folder that cannot be listed is passed over.
 */
export async function collectImagesRecursive(
  root: string,
  exts: ReadonlySet<string> = SUPPORTED_EXTENSIONS,
): Promise<string[]> {
  const found: string[] = [];
  const folders = [root];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (entry.isDirectory()) folders.push(join(folder, entry.name));
      else if (hasExtension(entry.name, exts)) found.push(join(folder, entry.name));
    }
  }
  return found;
}
