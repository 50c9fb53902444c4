import { tellOfFiles } from '../../../lib/http/file-news';
import { withFileLock } from '../../../lib/turns/file-lock';
import { inTurns } from '../../../lib/turns/in-turns';
import { batchGenerateThumbnails } from '../../media/thumbnails';
import { isHeld } from '../../sources/index-gate';
import { isVideoFile } from '../../sources/scanner';
import { countAsKnown, mayBeNew } from '../../status-controller/replaced-files';
import { broadcastFoldersOf } from '../../status-controller/upload-records';
import { withoutWaitingForDisk } from '../../storage/database';
import { createCaseTwinTest } from '../records/case-twins';
import { deleteFileRecordsFromDb } from '../records/rekey-file';
import { forgetInJobs } from '../records/rekey-jobs';
import { registerFiles } from '../watch/backfill';

/** How many files are forgotten before their own texts are read. */
const AT_ONCE = 50;

/**
 * For files that another program has put into the places of others. What is stored about those goes, as after a deletion,
 * and the new ones show what they say themselves.
 */
export async function takeForNew(files: readonly string[]): Promise<void> {
  const isShared = createCaseTwinTest();
  for await (const portion of inTurns(files, AT_ONCE)) {
    const taken: string[] = [];
    for (const file of portion) {
      await withFileLock(file, async () => {
        const hasTwin = await isShared(file);
        // Since the question was asked, an agency may have got it.
        if (isHeld(file) || !mayBeNew(file)) return;
        withoutWaitingForDisk(() => deleteFileRecordsFromDb(file, hasTwin));
        taken.push(file);
      });
    }
    await forgetInJobs(taken);
    // Where another file shares them, the records have stayed.
    countAsKnown(taken);
    await registerFiles(taken);
    tellOfFiles('files:came', taken);
  }
  void lookAtClips(files.filter(isVideoFile));
  broadcastFoldersOf(files);
}

/** Their lengths come with their pictures, for which no page asks again: it has got them already. */
async function lookAtClips(clips: readonly string[]): Promise<void> {
  for (const path of clips) await batchGenerateThumbnails([{ path, mediaType: 'video' }]);
}

/** They keep all that is stored about them. */
export function takeForSame(files: readonly string[]): void {
  countAsKnown(files);
  broadcastFoldersOf(files);
}
