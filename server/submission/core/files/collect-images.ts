import { join } from 'node:path';
import { readUserEntries } from '../../../services/sources/scanner';
import { hasExtension, SUPPORTED_EXTENSIONS } from '../pipeline-shared';

/**
 * The user's files of these extensions at any depth, a folder's own before those below it. It lists links but follows
 * none, and never fails: a folder that cannot be listed is passed over.
 */
export async function collectImagesRecursive(
  root: string,
  exts: ReadonlySet<string> = SUPPORTED_EXTENSIONS,
): Promise<string[]> {
  const found: string[] = [];
  const folders = [root];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for (const entry of await readUserEntries(folder).catch(() => [])) {
      if (entry.isDirectory()) folders.push(join(folder, entry.name));
      else if (hasExtension(entry.name, exts)) found.push(join(folder, entry.name));
    }
  }
  return found;
}
