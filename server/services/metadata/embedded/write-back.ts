import { sanitizeMetadataFields } from '../../../../common/library/metadata-text';
import { toWritableMetadata, type WritableMetadata } from '../../../../common/library/writable-metadata';
import { errorText } from '../../../lib/error-text';
import { withFileLock } from '../../../lib/turns/file-lock';
import { isVideoFile } from '../../sources/scanner';
import { getCachedMetadataAny } from '../metadata-index';
import { settleTexts, textsDue } from './due-texts';
import { metadataFromTags, readTags } from './embedded-import';
import type { EmbeddedTags } from './embedded-tags';
import { writeMetadata } from './exiftool-writer';
import { changedFields, FILE_FIELDS, pickTexts } from './text-tags';

type StoredWriteOutcome = 'written' | 'no-metadata' | 'skipped-video' | { error: string };

/**
 * Sees to it that the file says what the index holds, before it is sent somewhere. It does not queue behind the files of
 * a large edit. Texts that it has already are not written again. Never fails; a file that is not indexed stays as it is.
 */
export async function writeStoredMetadata(filePath: string): Promise<StoredWriteOutcome> {
  if (isVideoFile(filePath)) return 'skipped-video';
  try {
    if (!storedTexts(filePath)) return 'no-metadata';
    return await withFileLock(filePath, async () => {
      const tags = await readTags(filePath);
      // Read again, so that an edit of this moment is not undone.
      const stored = storedTexts(filePath);
      if (!stored) return 'no-metadata';
      const differing = changedFields(textsIn(tags), stored);
      // Agencies do not look into EXIF.
      const readable = textsIn({ ...tags, exif: {} });
      const lacking = FILE_FIELDS.filter(
        (field) => stored[field].length > 0 && (differing.includes(field) || readable[field].length === 0),
      );
      const due = textsDue(filePath);
      await writeMetadata(filePath, { ...pickTexts(stored, lacking), ...due });
      settleTexts(filePath, due);
      return 'written';
    });
  } catch (error) {
    return { error: errorText(error) };
  }
}

function storedTexts(filePath: string): WritableMetadata | null {
  const stored = getCachedMetadataAny(filePath);
  const hasTexts = stored && (stored.title.trim() || stored.description.trim() || stored.keywords.length > 0);
  return hasTexts ? toWritableMetadata(stored) : null;
}

function textsIn(tags: EmbeddedTags): WritableMetadata {
  const metadata = metadataFromTags(tags);
  return toWritableMetadata({ ...metadata, ...sanitizeMetadataFields(metadata) });
}
