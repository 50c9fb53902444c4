import { isOnlyInCloud } from '../../../lib/entries';
import { noteSourceReadFailure, sourceReadGate } from '../../sources/source-read-gate';
import { readNote } from '../embedded/write-notes';

/** "unreadable" may pass, as a drive does that is away, or a file in the cloud. What is "damaged" the import could not read either. */
type Problem = 'gone' | 'unreadable' | 'damaged';

/**
 * Reads a file for the repair of its row's country. Null where that has yet to be written into the file: the user has
 * set it, and it does not come from there. Never fails.
 */
export async function readForRepair<Value extends object | null>(
  filePath: string,
  read: (filePath: string) => Promise<Value>,
): Promise<Value | Problem | null> {
  if (readNote(filePath)?.fields.includes('country')) return null;
  if ((await sourceReadGate(filePath)) || (await isOnlyInCloud(filePath))) return 'unreadable';
  try {
    return await read(filePath);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (!code) return 'damaged';
    noteSourceReadFailure(filePath);
    if (code !== 'ENOENT' && code !== 'ENOTDIR') return 'unreadable';
    // A drive that was unplugged a moment ago looks as if all its files were deleted.
    return (await sourceReadGate(filePath)) ? 'unreadable' : 'gone';
  }
}
