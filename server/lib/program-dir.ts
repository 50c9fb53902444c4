import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** A file that ships with the program, by its path from the program's own folder. */
export function programFile(path: string): string {
  let folder = dirname(fileURLToPath(import.meta.url));
  // Built modules lie elsewhere than their sources; the folder with package.json is common to both.
  while (!existsSync(join(folder, 'package.json')) && dirname(folder) !== folder) folder = dirname(folder);
  return join(folder, path);
}
