import { chmod, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { splitExtension } from '../../../../common/library/file-names';
import type { FileError, FileImportResult } from '../../../../common/library/operation-results';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { NO_NAME, receivedName } from '../../../lib/usable-names';
import { resolveStampShootDate, stampVideoDates } from '../../metadata/dates/video-dates';
import { isVideoFile } from '../../sources/scanner';
import { getSetting } from '../../storage/settings';
import { isTaken } from './file-transfer';
import { arriveAt, fileAt, findAvailablePath, isTakenPlace, numberedPath } from './free-places';
import { isSameShot } from './same-shot';

/**
 * What happens to a new file whose name the folder has already: it stays away, or comes under a free name. Unless the
 * user was asked about the names, only the same shot stays away: two cards have the same names, and are wiped afterwards.
 */
type DuplicateAction = 'skip' | 'skip same shot' | 'rename';

export interface IncomingFile {
  name: string;
  path: string;
}

/** The request's wish, else the user's setting. Whoever never chose loses no file. */
export function duplicateAction(requested: unknown): DuplicateAction {
  if (requested === 'skip' || requested === 'rename') return requested;
  return getSetting('importDuplicateAction') === 'skip' ? 'skip same shot' : 'rename';
}

/** Brings new files into a folder by moving or copying them; the index learns of them from the watcher. */
export async function importFiles(
  files: readonly IncomingFile[],
  folder: string,
  action: DuplicateAction,
  bring: (from: string, to: string) => Promise<unknown>,
): Promise<FileImportResult> {
  const saved: string[] = [];
  const skipped: string[] = [];
  const errors: FileError[] = [];
  for (const { name, path } of files) {
    try {
      const usable = receivedName(name);
      // Another file that had to go without its name is no duplicate.
      const isNameless = usable !== name && splitExtension(usable).base === NO_NAME;
      const file = { name: usable, path };
      const target = await importFile(file, folder, isNameless ? 'rename' : action, bring);
      if (target === undefined) {
        skipped.push(name);
        continue;
      }
      await makeWritable(target);
      await maybeStampVideoDate(target);
      saved.push(target);
    } catch (error) {
      errors.push({ file: name, error: errorText(error) });
    }
  }
  const [first] = errors;
  if (first) {
    const count = `${errors.length} of ${files.length} file(s)`;
    debugError('files', `${count} did not come into ${folder}. ${first.file}: ${first.error}`);
  }
  return { saved, skipped, errors };
}

/** A photo that was protected in the camera is read-only on its card. In the library it gets texts. */
async function makeWritable(path: string): Promise<void> {
  const mode = (await stat(path).catch(() => undefined))?.mode ?? 0o200;
  if ((mode & 0o200) === 0) await chmod(path, mode | 0o200).catch(() => {});
}

/** Gives a video that was copied or received its shoot date back as creation date. Never fails. */
export async function maybeStampVideoDate(path: string): Promise<void> {
  if (!isVideoFile(path)) return;
  try {
    const date = await resolveStampShootDate(path);
    if (date) await stampVideoDates(path, date);
  } catch (error) {
    debugError('files', `maybeStampVideoDate failed for ${path}: ${errorText(error)}`);
  }
}

/** The file's path in the folder, or nothing when it was to stay away. */
async function importFile(
  { name, path }: IncomingFile,
  folder: string,
  action: DuplicateAction,
  bring: (from: string, to: string) => Promise<unknown>,
): Promise<string | undefined> {
  for (;;) {
    if (action === 'skip' && (await isTakenPlace(join(folder, name)))) return undefined;
    if (action === 'skip same shot' && (await isThere(path, folder, name))) return undefined;
    const target = await findAvailablePath(folder, name);
    try {
      await arriveAt(target, () => bring(path, target));
      return target;
    } catch (error) {
      // Another request can take a free name first; then the next one is looked for.
      if (!isTaken(error)) throw error;
    }
  }
}

/** Whether the folder has that shot, under its name or numbered. Among the numbers one may have been deleted. */
async function isThere(path: string, folder: string, name: string): Promise<boolean> {
  for (let count = 0, gaps = 0; gaps < 2; count++) {
    const other = await fileAt(numberedPath(folder, name, count));
    if (!other) gaps++;
    else if (await isSameShot(path, other)) return true;
  }
  return false;
}
