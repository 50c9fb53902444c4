/* Before a run sends anything, it learns what became of the submits that were not seen to their end. */
import { AGENCIES } from '../../../../common/agencies/agencies';
import { groupBy } from '../../../../common/group-by';
import { errorText } from '../../../lib/error-text';
import { placeNow } from '../../../services/storage/moved-files';
import { safeGoto } from '../../browser/navigation';
import { emitBrowser, emitFile, listNames } from '../../core/run-voice';
import { sameNameKey } from '../../core/same-name/same-name-guard';
import { recordSameNameRefusals, type SameNameRefusal } from '../../core/same-name/same-name-guard-record';
import { accessOf } from '../portal/api/esp-request';
import { scrapeAwaitingReviewIds } from '../portal/page/submit';
import { readTiles } from '../portal/page/tiles';
import { BATCH_SEL } from '../portal/selectors';
import { batchUrl } from '../portal/urls';
import { type BatchFinder, batchFinder } from '../readers/batch-listing';
import {
  forEachOpenSubmit,
  type NotedFile,
  noteOpenSubmit,
  type OpenSubmit,
  type Outcome,
  readListedOutcome,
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

  await forEachOpenSubmit(async (open, holder, findBatch) => {
    const lookUp = () => {
      const byPlace = new Map(groupBy(entries, ({ absPath }) => sameNameKey(placeNow('getty', absPath))));
      return ({ absPath }: Pick<NotedFile, 'absPath'>) =>
        byPlace.get(sameNameKey(placeNow(holder, absPath)))?.filter((entry) => !left.has(entry)) ?? [];
    };
    emitBrowser(emit, `Checking what became of the earlier submit of batch ${open.batchId}…`, 'navigate');
    const isOfRun = open.files.flatMap(lookUp()).length > 0;
    const { went, unsent, unknown } = await readOutcome(run, open, findBatch, isOfRun);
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
      emitFile(emit, entry.file, 'skipped', { error: 'Already submitted', sentBefore: true });
    }

    // A forced run is the way out, should the portal never tell.
    const stillOpen = unknown.filter((noted) => !options.force || entriesAt(noted).length === 0);
    // This run may be stopped, too, before it has sent them.
    noteOpenSubmit(open, [...stillOpen, ...unsent], holder);
    copies.push([open.batchId, unsent.flatMap(entriesAt)]);
    // Beside what is left to the user a second copy would go to review.
    const refused = [...stillOpen, ...(open.isForUser ? unsent : [])].flatMap((noted) =>
      entriesAt(noted).map((entry) => ({
        entry,
        ...reasonToWait(open, noted, entry, unsent.includes(noted)),
      })),
    );
    for (const { entry } of refused) left.add(entry);
    if (refused.length > 0) {
      const names = listNames(refused.map(({ entry }) => entry.file));
      emitBrowser(emit, `Held back ${names} — see batch ${open.batchId} on Getty`, 'submit');
    }
    recordSameNameRefusals({
      ...options,
      agency: 'getty',
      refused: refused.map(({ entry, ...why }) => ({ name: entry.file, absPath: entry.absPath, ...why })),
      agencyName: AGENCIES.getty.name,
      emit,
      summary,
      batchType: open.contentType,
      startedAt: new Date().toISOString(),
    });
  });
  const advice = copies
    .filter(([, held]) => held.some((entry) => !left.has(entry)))
    .map(
      ([batchId]) =>
        `Batch ${batchId} on Getty still holds copies from a run that was stopped. This run sends these files again: delete the copies there, do not submit them.`,
    );
  for (const line of advice) emitBrowser(emit, line, 'submit');
  if (advice.length > 0) summary.advice = advice.join(' ');
  return left;
}

function reasonToWait(
  { batchId, isForUser }: OpenSubmit,
  noted: NotedFile,
  entry: GettyChunkEntry,
  liesThere: boolean,
): Pick<SameNameRefusal, 'kind' | 'detail'> {
  const hasSameName = sameNameKey(noted.file) === sameNameKey(entry.file);
  if (liesThere && hasSameName) return { kind: 'same-name-on-portal' };
  const advice = isForUser ? 'submit or delete it there' : 'delete it there, then send again';
  const detail = liesThere
    ? `It lies unsubmitted on Getty as ${noted.file}, in batch ${batchId}. Submit or delete it there`
    : `It may have gone with batch ${batchId}, and Getty does not say — not sent again. If it lies there unsubmitted, ${advice}`;
  return { kind: 'metadata-excluded', detail };
}

/**
 * The lists first: days may have passed, and a card with a verdict no longer says "Awaiting review". The page takes
 * its time, so it is asked only about files that are to be sent.
 */
async function readOutcome(
  { session, signal }: GettyRun,
  open: OpenSubmit,
  findBatch: BatchFinder,
  isOfRun: boolean,
): Promise<Outcome> {
  const { page } = session;
  const access = await accessOf(page, signal);
  const listed = await readListedOutcome(open, access, findBatch);
  if (listed.unknown.length === 0 || !isOfRun) return listed;
  try {
    await safeGoto(page, batchUrl(open.batchId), { waitForSelector: BATCH_SEL.fileInput });
    const shownBatch = { page, batchId: open.batchId };
    // With no number to end the wait at: other files of the batch would count, too.
    const inReview = await scrapeAwaitingReviewIds(shownBatch, 0, signal);
    const tiles = await readTiles(shownBatch);
    const batch = await batchFinder()(open.batchId, access).catch(() => undefined);
    const shown = shownOutcome(listed.unknown, inReview, tiles, batch);
    return { ...shown, went: [...listed.went, ...shown.went] };
  } catch (error) {
    logRun(`The page of batch ${open.batchId} could not be read: ${errorText(error)}`);
    return listed;
  }
}
