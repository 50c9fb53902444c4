import { accessSync, constants, statSync } from 'node:fs';

/** What on a Mac looks like one program is a folder, and cannot be started. */
export function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
