import { toWritableMetadata } from '../../../../common/library/writable-metadata';
import { errorText } from '../../../lib/error-text';
import { isVideoFile } from '../../sources/scanner';
import { getCachedMetadataAny } from '../metadata-index';
import { writeMetadata } from './exiftool';

export type StoredWriteOutcome = 'written' | 'no-metadata' | 'skipped-video' | { error: string };

/** Writes what the index holds of a file into the file. Never fails; a file that is not indexed stays as it is. */
export async function writeStoredMetadata(filePath: string): Promise<StoredWriteOutcome> {
  if (isVideoFile(filePath)) return 'skipped-video';
  try {
    const stored = getCachedMetadataAny(filePath);
    // Empty texts would blank what the file itself may hold.
    if (!stored || !(stored.title.trim() || stored.description.trim() || stored.keywords.length > 0)) {
      return 'no-metadata';
    }
    await writeMetadata(filePath, toWritableMetadata(stored));
    return 'written';
  } catch (error) {
    return { error: errorText(error) };
  }
}
