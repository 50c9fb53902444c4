import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { programFile } from '../server/lib/program-dir';

/** Draws a library into the folder and gives the one in it that holds so many photos. */
export function drawPhotos(folder: string, count: number): string {
  execFileSync(process.execPath, [programFile('tools/sample-library.mjs'), folder, String(count)]);
  return join(folder, 'Many photos');
}
