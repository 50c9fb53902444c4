import { tellOfFiles } from '../../../lib/http/file-news';
import { withFileLock } from '../../../lib/turns/file-lock';
import { inTurns } from '../../../lib/turns/in-turns';
import { readMetadataGroup } from '../../metadata/embedded/embedded-import';
import { isHeld } from '../../sources/index-gate';
import { countAsKnown, mayBeNew } from '../../status-controller/replaced-files';
import { broadcastFoldersOf } from '../../status-controller/upload-records';
import { withoutWaitingForDisk } from '../../storage/database';
import { createCaseTwinTest } from '../records/case-twins';
import { deleteFileRecordsFromDb } from '../records/rekey-file';
import { forgetInJobs } from '../records/rekey-jobs';
import { lookAtClips } from '../watch/backfill';

/** How many files are forgotten before their own texts are read. */
const AT_ONCE = 50;
const READS_AT_ONCE = 16;
/** A file that takes longer shows its own texts later. */
const LONGEST_READ_MS = 10_000;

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
    // Not by `registerFiles`: the user waits, and would stand in line behind a slow drive.
    for await (const group of inTurns(taken, READS_AT_ONCE)) {
      await readMetadataGroup(group, { timeoutMs: LONGEST_READ_MS, inBackground: true });
    }
    tellOfFiles('files:came', taken);
  }
  void lookAtClips(files);
  broadcastFoldersOf(files);
}

/** They keep all that is stored about them. */
export function takeForSame(files: readonly string[]): void {
  countAsKnown(files);
  broadcastFoldersOf(files);
}
