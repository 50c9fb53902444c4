import { isDeepStrictEqual } from 'node:util';
import { sanitizeMetadataFields } from '../../../../common/library/metadata-text';
import { toWritableMetadata } from '../../../../common/library/writable-metadata';
import { getEditableMetadata } from '../metadata-index';
import { type FileTexts, pickTexts } from './text-tags';
import { CLEANED_FIELDS, forgetNote, readNote, saveNote } from './write-notes';

/**
 * What a file has yet to receive, by its note. To be asked with the file's lock in hand: before that, another photo may
 * come to its path.
 */
export function textsDue(filePath: string, note = readNote(filePath)): FileTexts {
  const stored = note && getEditableMetadata(filePath);
  if (!stored) return {};
  const texts = pickTexts(toWritableMetadata(stored), note.fields);
  const cleaned = sanitizeMetadataFields({ ...stored, ...note.typed });
  for (const field of CLEANED_FIELDS) {
    // Where the index says something else by now, that counts.
    const isNewest = field in texts && isDeepStrictEqual(cleaned[field], stored[field]);
    if (isNewest) Object.assign(texts, { [field]: note.typed?.[field] ?? stored[field] });
  }
  return texts;
}

/** Takes from the note what the file has now. An edit of this very moment has put others there, which stay. */
export function settleTexts(filePath: string, written: FileTexts): void {
  const note = readNote(filePath);
  if (!note) return;
  const due = textsDue(filePath, note);
  const fields = note.fields.filter(
    (field) => field in due && !isDeepStrictEqual(due[field], written[field]),
  );
  if (fields.length > 0) saveNote({ ...note, fields });
  else forgetNote(filePath);
}
