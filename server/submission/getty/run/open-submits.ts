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
import { classOf, readTiles } from '../portal/page/tiles';
import { BATCH_SEL } from '../portal/selectors';
import { batchUrl } from '../portal/urls';
import {
  forEachOpenSubmit,
  noteOpenSubmit,
  type OpenSubmit,
  type Outcome,
  readListedOutcome,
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

  await forEachOpenSubmit(async (open, holder) => {
    emitBrowser(emit, `Checking what became of the earlier submit of batch ${open.batchId}…`, 'navigate');
    const { went, unknown } = await readOutcome(run.session.page, open, run.signal);
    run.signal.throwIfAborted();
    const byPlace = new Map(groupBy(entries, ({ absPath }) => sameNameKey(placeNow('getty', absPath))));
    const entriesAt = (path: string) =>
      byPlace.get(sameNameKey(placeNow(holder, path)))?.filter((entry) => !left.has(entry)) ?? [];
    storeWhatWent(open, went, holder, options.runLog);
    if (went.length > 0) {
      emitBrowser(
        emit,
        `${went.length} file(s) had gone with batch ${open.batchId} — stored as submitted`,
        'submit',
      );
    }
    for (const entry of went.flatMap(({ filePath }) => entriesAt(filePath))) {
      left.add(entry);
      summary.skipped++;
      emitFile(emit, entry.file, 'skipped', { error: 'Already submitted' });
    }

    // A forced run is the way out, should the portal never tell.
    const stillOpen = unknown.filter(({ absPath }) => !options.force || entriesAt(absPath).length === 0);
    noteOpenSubmit(open, stillOpen, holder);
    for (const entry of stillOpen.flatMap(({ absPath }) => entriesAt(absPath))) {
      const error = `It may have gone with batch ${open.batchId}, and Getty does not say — not sent again`;
      left.add(entry);
      summary.failed++;
      emitFile(emit, entry.file, 'error', { error });
      emitBrowser(emit, `Held back ${entry.file} — ${error}`, 'submit');
    }
  });
  return left;
}

/** The lists first: days may have passed, and a card with a verdict no longer says "Awaiting review". */
async function readOutcome(page: Page, open: OpenSubmit, signal: AbortSignal): Promise<Outcome> {
  const listed = await readListedOutcome(open, await accessOf(page, signal));
  if (listed.unknown.length === 0) return listed;
  try {
    await safeGoto(page, batchUrl(open.batchId), { waitForSelector: BATCH_SEL.fileInput });
    const inReview = await scrapeAwaitingReviewIds(page, open.files.length - listed.went.length, signal);
    const ids = new Map(inReview.map(({ filename, id }) => [sameNameKey(filename), id]));
    const unsent = (await readTiles(page))
      .filter((tile) => ['ready', 'incomplete', 'invalid'].includes(classOf(tile)))
      .map(({ name }) => sameNameKey(name));

    const outcome: Outcome = { went: [...listed.went], unknown: [] };
    for (const noted of listed.unknown) {
      const fileId = ids.get(sameNameKey(noted.file));
      if (fileId) outcome.went.push({ filePath: noted.absPath, fileId });
      else if (!unsent.includes(sameNameKey(noted.file))) outcome.unknown.push(noted);
    }
    return outcome;
  } catch (error) {
    logRun(`The page of batch ${open.batchId} could not be read: ${errorText(error)}`);
    return listed;
  }
}
