import { join } from 'node:path';
import { readUserEntries } from '../../../services/sources/scanner';
import { ALL_MEDIA_EXTENSIONS, hasExtension } from '../pipeline-shared';

/**
 * The user's photos and videos at any depth, a folder's own before those below it. It lists links but follows
 * none, and never fails: a folder that cannot be listed is passed over.
 */
export async function collectImagesRecursive(root: string): Promise<string[]> {
  const found: string[] = [];
  const folders = [root];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for (const entry of await readUserEntries(folder).catch(() => [])) {
      if (entry.isDirectory()) folders.push(join(folder, entry.name));
      else if (hasExtension(entry.name, ALL_MEDIA_EXTENSIONS)) found.push(join(folder, entry.name));
    }
  }
  return found;
}
