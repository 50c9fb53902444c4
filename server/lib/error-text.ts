import { join } from 'node:path';
import { getAppDataDir } from './app-data-dir';

/** What went wrong, as it is told to the person who asked for the work. */
export function errorText(error: unknown): string {
  return damagedLibraryText(error) ?? ((error instanceof Error && error.message) || 'Unknown error');
}

/** Only the query that meets the damage knows of it: to look for it at each start would take too long. */
export function damagedLibraryText(error: unknown, dataFolder = getAppDataDir()): string | undefined {
  const code = error instanceof Error && (error as NodeJS.ErrnoException).code;
  if (!/^SQLITE_(CORRUPT|NOTADB)/.test(String(code))) return undefined;
  const file = join(dataFolder, 'microstock.db');
  return `Corvalo's library is damaged. Your photos and videos are not affected. Close Corvalo, then put back a copy from a backup. Without one, begin with an empty library. All files then count as new, so mark what was sent (MS Status in the files' menu) before you submit. To begin, move this file away: ${file}`;
}

/** For the log: where it went wrong as well. */
export function errorTrace(error: unknown): string {
  return error instanceof Error ? error.stack || error.message : String(error);
}
