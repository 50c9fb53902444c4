/* Before a run sends anything, it learns what became of the submits that were not seen to their end. */
import type { Page } from 'puppeteer-core';
import { groupBy } from '../../../../common/group-by';
import { errorText } from '../../../lib/error-text';
import { placeNow } from '../../../services/storage/moved-files';
import { safeGoto } from '../../browser/navigation';
import { emitBrowser, emitFile } from '../../core/run-voice';
import { sameNameKey } from '../../core/same-name/same-name-guard';
import { accessOf } from '../portal/api/esp-request';
import { scrapeAwaitingReviewIds } from '../portal/page/submit';
import { readTiles } from '../portal/page/tiles';
import { BATCH_SEL } from '../portal/selectors';
import { batchUrl } from '../portal/urls';
import { findGettyBatch } from '../readers/batch-listing';
import {
  forEachOpenSubmit,
  type NotedFile,
  noteOpenSubmit,
  type OpenSubmit,
  readListedOutcome,
  type ShownOutcome,
  shownOutcome,
  storeWhatWent,
} from '../readers/noted-submits';
import { type GettyChunkEntry, type GettyRun, logRun } from './run-state';

/** Stores what went. Gives those of the run's files that must not be sent, and has counted them. */
export async function settleOpenSubmits(
  run: GettyRun,
  entries: readonly GettyChunkEntry[],
): Promise<Set<GettyChunkEntry>> {
  const { emit, summary, options } = run;
  const left = new Set<GettyChunkEntry>();
  const copies: [batchId: string, GettyChunkEntry[]][] = [];

  await forEachOpenSubmit(async (open, holder) => {
    const lookUp = () => {
      const byPlace = new Map(groupBy(entries, ({ absPath }) => sameNameKey(placeNow('getty', absPath))));
      return ({ absPath }: Pick<NotedFile, 'absPath'>) =>
        byPlace.get(sameNameKey(placeNow(holder, absPath)))?.filter((entry) => !left.has(entry)) ?? [];
    };
    emitBrowser(emit, `Checking what became of the earlier submit of batch ${open.batchId}…`, 'navigate');
    const isOfRun = open.files.flatMap(lookUp()).length > 0;
    const { went, unsent, unknown } = await readOutcome(run.session.page, open, run.signal, isOfRun);
    run.signal.throwIfAborted();
    // The user may have renamed files meanwhile.
    const entriesAt = lookUp();
    storeWhatWent(open, went, holder, options.runLog);
    if (went.length > 0) {
      emitBrowser(
        emit,
        `${went.length} file(s) had gone with batch ${open.batchId} — stored as submitted`,
        'submit',
      );
    }
    for (const entry of went.flatMap(({ filePath }) => entriesAt({ absPath: filePath }))) {
      left.add(entry);
      summary.skipped++;
      emitFile(emit, entry.file, 'skipped', { error: 'Already submitted' });
    }

    // A forced run is the way out, should the portal never tell.
    const stillOpen = unknown.filter((noted) => !options.force || entriesAt(noted).length === 0);
    // This run may be stopped, too, before it has sent them.
    noteOpenSubmit(open, [...stillOpen, ...unsent], holder);
    copies.push([open.batchId, unsent.flatMap(entriesAt)]);
    for (const entry of stillOpen.flatMap(entriesAt)) {
      const error = `It may have gone with batch ${open.batchId}, and Getty does not say — not sent again. If it lies there unsubmitted, delete it there, then send again`;
      left.add(entry);
      summary.failed++;
      emitFile(emit, entry.file, 'error', { error });
      emitBrowser(emit, `Held back ${entry.file} — ${error}`, 'submit');
    }
  });
  for (const [batchId, held] of copies) {
    if (held.some((entry) => !left.has(entry))) {
      const advice = `Batch ${batchId} on Getty still holds copies from a run that was stopped. This run sends these files again: delete the copies there, do not submit them.`;
      emitBrowser(emit, advice, 'submit');
    }
  }
  return left;
}

/**
 * The lists first: days may have passed, and a card with a verdict no longer says "Awaiting review". The page takes
 * its time, so it is asked only about files that are to be sent.
 */
async function readOutcome(
  page: Page,
  open: OpenSubmit,
  signal: AbortSignal,
  isOfRun: boolean,
): Promise<ShownOutcome> {
  const access = await accessOf(page, signal);
  const listed = { ...(await readListedOutcome(open, access)), unsent: [] };
  if (listed.unknown.length === 0 || !isOfRun) return listed;
  try {
    await safeGoto(page, batchUrl(open.batchId), { waitForSelector: BATCH_SEL.fileInput });
    // With no number to end the wait at: other files of the batch would count, too.
    const inReview = await scrapeAwaitingReviewIds(page, 0, signal);
    const tiles = await readTiles(page);
    const batch = await findGettyBatch(open.batchId, access).catch(() => undefined);
    const shown = shownOutcome(listed.unknown, inReview, tiles, batch);
    return { ...shown, went: [...listed.went, ...shown.went] };
  } catch (error) {
    logRun(`The page of batch ${open.batchId} could not be read: ${errorText(error)}`);
    return listed;
  }
}
