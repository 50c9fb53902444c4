import type { FileNumbers } from '../../../../common/library/file-numbers';
import { tellOfFiles } from '../../../lib/http/file-news';
import { withFileLock } from '../../../lib/turns/file-lock';
import { inTurns } from '../../../lib/turns/in-turns';
import { readIntoIndex } from '../../metadata/embedded/embedded-import';
import { numbersAt } from '../../metadata/metadata-index';
import { takeNumber } from '../../metadata/metadata-upsert';
import { isHeld } from '../../sources/index-gate';
import { countAsKnown, mayBeNew } from '../../status-controller/replaced-files';
import { broadcastFoldersOf } from '../../status-controller/upload-records';
import { withoutWaitingForDisk } from '../../storage/database';
import { createCaseTwinTest } from '../records/case-twins';
import { deleteFileRecordsFromDb } from '../records/rekey-file';
import { forgetInJobs } from '../records/rekey-jobs';
import { lookAtClips } from '../watch/backfill';
import { followAtOnce } from '../watch/file-changes';

/** How many files are forgotten before their own texts are read. */
const AT_ONCE = 50;

/**
 * For files that another program has put into the places of others. What is stored about those goes, as after a deletion,
 * and the new ones show what they say themselves. Gives their new numbers, which a page needs for what it has selected.
 */
export async function takeForNew(files: readonly string[]): Promise<FileNumbers> {
  // The old ones may have come elsewhere since.
  await followAtOnce(files);
  const lastBefore = takeNumber();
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
    // Not by `registerFiles`: the user waits, and would stand in line behind a slow drive.
    await readIntoIndex(portion);
    tellOfFiles('files:came', taken);
  }
  void lookAtClips(files);
  broadcastFoldersOf(files);
  // A photo that was known before may have got one of these names meanwhile. Nobody has selected that one.
  const numbers = numbersAt(files).flatMap((number = 0, at) =>
    number > lastBefore ? [[files[at]!, number] as const] : [],
  );
  return Object.fromEntries(numbers);
}

/** They keep all that is stored about them. */
export function takeForSame(files: readonly string[]): void {
  countAsKnown(files);
  broadcastFoldersOf(files);
}
