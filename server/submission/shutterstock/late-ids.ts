/* The portal may tell a media id only after the run that submitted the file. Without it no verdict finds the file. */
import { groupBy } from '../../../common/group-by';
import { submittedAmong } from '../../services/schedule/already-submitted';
import { setFileIds } from '../../services/status-controller';
import { followingMoves, placeNow } from '../../services/storage/moved-files';
import { log } from './portal/log';
import type { MediaType } from './portal/media';
import type { ReviewLook } from './review-look';
import { forgetSent, ID_AWAITED_MS, type ListedNote, listSent } from './sent-notes';

/** Adds the ids and nothing else: the files are stored and counted already. */
export function addLateIds(
  mediaType: MediaType,
  look: ReviewLook,
  isWanted: (note: ListedNote) => boolean = () => true,
): Promise<void> {
  const holder = Symbol('late ids');
  return followingMoves(holder, async () => {
    const late = listWithoutId(mediaType).filter(isWanted);
    for (const [since, notes] of groupBy(late, (note) => note.since)) {
      const targets = notes.map(({ filename }) => filename);
      const { resolved } = await look(mediaType, targets, since);
      const found = notes.flatMap((note) => {
        const fileId = resolved.get(note.filename)?.mediaId;
        return fileId ? { note, fileId, filePath: placeNow(holder, note.absPath) } : [];
      });
      // The user may have taken the mark from a file meanwhile.
      const standing = submittedAmong(
        'shutterstock',
        found.map(({ filePath }) => filePath),
      );
      const entries = found
        .filter(({ filePath }) => standing.includes(filePath))
        .map(({ filePath, fileId }) => ({ filePath, fileId }));
      if (entries.length > 0) setFileIds('shutterstock', entries);
      for (const { note } of found) forgetSent(note);
      log(`late media ids: ${entries.length} of ${notes.length} found`);
    }
  });
}

/** Also of files that the user has submitted by hand, and marked as submitted. */
function listWithoutId(mediaType: MediaType): ListedNote[] {
  const notes = listSent(mediaType).filter(({ since }) => Date.now() - Date.parse(since) < ID_AWAITED_MS);
  const paths = notes.map(({ absPath }) => absPath);
  const marked = new Set(submittedAmong('shutterstock', paths));
  return notes.filter(({ isStored, absPath }) => isStored || marked.has(absPath));
}
