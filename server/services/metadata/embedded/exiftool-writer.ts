import { withDraft } from '../../../lib/drafts';
import { tellOfFiles } from '../../../lib/http/file-news';
import { pathKey } from '../../../lib/path-key';
import { EXCHANGED, takePlaceOf } from '../../media/replace-original';
import { keepThumbnails } from '../../media/thumbnails';
import { isVideoFile } from '../../sources/scanner';
import { getDb, withoutWaitingForDisk } from '../../storage/database';
import { noteFileState, storeDateTags } from '../dates/stored-date-tags';
import { numbersAt, updateMetadataMtime } from '../metadata-index';
import { makeTextDraft, removeLeftover, type TextDraft, type TextWish } from './drafts/text-drafts';
import { noteWritten, readPictureMark } from './picture-mark';
import { type FileTexts, tagsOf } from './text-tags';

/** By path key: the times that the last writes have left of JPEGs without their end, which nobody is copying then. */
const cutOffMtimes = new Map<string, number>();

interface WriteOptions {
  /** The mark of the picture that the texts are for. Without one, they are for whatever lies there. */
  picture?: string;
  makeDraft?: typeof makeTextDraft;
}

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
  { picture, makeDraft = makeTextDraft }: WriteOptions = {},
): Promise<void> {
  if (isVideoFile(filePath)) return removeLeftover(filePath);
  if (Object.keys(tagsOf(texts)).length === 0) return;
  tellOfFiles('files:rewritten', [filePath]);
  const key = pathKey(filePath);
  const wish = { filePath, texts, picture, ownMtimeMs: cutOffMtimes.get(key) };
  const [number] = numbersAt([filePath]);
  const { original, result, dates, isCutOff, newPicture } = await replaceByDraft(wish, makeDraft);
  // The photo and its record may have left by now, and the next ones have come.
  if (numbersAt([filePath])[0] !== number) return;
  if (isCutOff) cutOffMtimes.set(key, result.mtimeMs);
  // The index knows all that changed in the file, so the next read need not open it.
  const store = getDb().transaction(() => {
    updateMetadataMtime(filePath, result.mtimeMs, original.mtimeMs);
    noteFileState(filePath, result);
    if (dates.isWhole) storeDateTags(filePath, result, dates.tags);
    noteWritten(filePath, result, newPicture);
    keepThumbnails(filePath, original, result);
  });
  withoutWaitingForDisk(store);
}

async function replaceByDraft(
  wish: TextWish,
  makeDraft: typeof makeTextDraft,
): Promise<TextDraft & { newPicture?: string }> {
  const draft = await makeDraft(wish);
  const { path, place, original, pixels } = draft;
  const newPicture = await readPictureMark(path);
  try {
    const known = wish.pixels ? { ...original, number: undefined } : original;
    await withDraft(path, () => takePlaceOf(place, path, known));
    return { ...draft, newPicture };
  } catch (error) {
    if (wish.pixels || (error as NodeJS.ErrnoException).code !== EXCHANGED) throw error;
    // Some drives give a file another number without cause. So its picture decides, and from then on size and time.
    return replaceByDraft({ ...wish, pixels }, makeDraft);
  }
}
