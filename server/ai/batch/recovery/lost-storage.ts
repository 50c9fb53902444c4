import { errorText } from '../../../lib/error-text';
import { within } from '../../../lib/waits';
import { pathExists } from '../../../services/library/files/file-transfer';
import { findVanished } from '../../../services/library/watch/file-changes';
import { checkSourceFor, SOURCE_UNAVAILABLE_MESSAGE } from '../../../services/sources/source-probe';

const LOOK_LIMIT_MS = 3000;

/** Full, write-protected, failing or damaged. Not one that another program only keeps busy. */
const LOST = /^SQLITE_(FULL|READONLY|IOERR|CANTOPEN|CORRUPT|NOTADB)/;

/** Undefined when its drive does not answer: a share that has gone away may never do so. */
export async function isThere(filePath: string): Promise<boolean | undefined> {
  const look = await within(LOOK_LIMIT_MS, pathExists(filePath));
  return look.outcome === 'done' ? look.value : undefined;
}

/**
 * Why no text can be stored any more, if so: the index is lost, or the drive of the photo that has failed. The model would
 * be asked, and perhaps paid, for nothing.
 */
export async function storageLoss(error: unknown, filePath: string): Promise<string | undefined> {
  if (LOST.test(String((error as NodeJS.ErrnoException | null)?.code))) return errorText(error);
  if (await isThere(filePath)) return undefined;
  // The place of a drive that was mounted by hand stays, and is empty. So is a folder whose last photo was deleted.
  const wasDeleted = (await findVanished([filePath])).length > 0;
  const check = await checkSourceFor(filePath, { fresh: true, emptyIsAway: !wasDeleted });
  return check && check.state !== 'ok' ? `${SOURCE_UNAVAILABLE_MESSAGE}: ${check.root}` : undefined;
}
