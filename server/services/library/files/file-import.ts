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
import { arriveAt, findAvailablePath, isTakenPlace } from './free-places';

/** What happens to a new file whose name the folder has already: it stays away, or comes under a free name. */
type DuplicateAction = 'skip' | 'rename';

export interface IncomingFile {
  name: string;
  path: string;
}

/** The request's wish, else the user's setting. Whoever never chose loses no file. */
export function duplicateAction(requested: unknown): DuplicateAction {
  const action =
    requested === 'skip' || requested === 'rename' ? requested : getSetting('importDuplicateAction');
  return action === 'skip' ? 'skip' : 'rename';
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
      const target = await importFile(usable, folder, isNameless ? 'rename' : action, (to) =>
        bring(path, to),
      );
      if (target === undefined) {
        skipped.push(name);
        continue;
      }
      await maybeStampVideoDate(target);
      saved.push(target);
    } catch (error) {
      errors.push({ file: name, error: errorText(error) });
    }
  }
  return { saved, skipped, errors };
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

/** The file's path in the folder, or nothing when its name was there. */
async function importFile(
  name: string,
  folder: string,
  action: DuplicateAction,
  bringTo: (target: string) => Promise<unknown>,
): Promise<string | undefined> {
  for (;;) {
    if (action === 'skip' && (await isTakenPlace(join(folder, name)))) return undefined;
    const target = await findAvailablePath(folder, name);
    try {
      await arriveAt(target, () => bringTo(target));
      return target;
    } catch (error) {
      // Another request can take a free name first; then the next one is looked for.
      if (!isTaken(error)) throw error;
    }
  }
}
