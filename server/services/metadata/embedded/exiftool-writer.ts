import { withDraft } from '../../../lib/drafts';
import { tellOfFiles } from '../../../lib/http/file-news';
import { pathKey } from '../../../lib/path-key';
import { takePlaceOf } from '../../media/replace-original';
import { isVideoFile } from '../../sources/scanner';
import { getDb, withoutWaitingForDisk } from '../../storage/database';
import { noteFileState, storeDateTags } from '../dates/stored-date-tags';
import { updateMetadataMtime } from '../metadata-index';
import { makeTextDraft, removeLeftover } from './drafts/text-drafts';
import { noteWritten, readPictureMark } from './picture-mark';
import { type FileTexts, tagsOf } from './text-tags';

/** By path key: the times that the last writes have left of JPEGs without their end, which nobody is copying then. */
const cutOffMtimes = new Map<string, number>();

/**
 * Writes these texts into the picture itself, and changes nothing else in it. Videos are left alone: rewriting a large
 * one on a slow disk may run past the time limit, which would lose it. Fails with ExifTool's error.
 *
 * To be called with the file's lock in hand. Edits come by way of `saveForFiles`, which knows what has changed and looks
 * after failures.
 */
export async function writeMetadata(
  filePath: string,
  texts: FileTexts,
  makeDraft = makeTextDraft,
): Promise<void> {
  if (isVideoFile(filePath)) return removeLeftover(filePath);
  if (Object.keys(tagsOf(texts)).length === 0) return;
  tellOfFiles('files:rewritten', [filePath]);
  const key = pathKey(filePath);
  const { path, place, original, result, dates, isCutOff } = await makeDraft(
    filePath,
    texts,
    cutOffMtimes.get(key),
  );
  const picture = await readPictureMark(path);
  await withDraft(path, () => takePlaceOf(place, path, original));
  if (isCutOff) cutOffMtimes.set(key, result.mtimeMs);
  // The index knows all that changed in the file, so the next read need not open it.
  const store = getDb().transaction(() => {
    updateMetadataMtime(filePath, result.mtimeMs, original.mtimeMs);
    noteFileState(filePath, result);
    if (dates.isWhole) storeDateTags(filePath, result, dates.tags);
    noteWritten(filePath, result, picture);
  });
  withoutWaitingForDisk(store);
}
