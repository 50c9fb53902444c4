/* What became of the files that were sent for moderation, the one retry of those left, and the last account. */
import type { Page } from 'puppeteer-core';
import type { PageUpload, StepReporter } from '../batch-result';
import { listedUnder } from '../names';
import {
  buildPageConfirmTargets,
  describeSameNameOtherIds,
  type PostVerifyResult,
  resolveVerifiedNames,
  splitPageVerification,
} from '../review-match';
import { type Chunk, ChunkEnd, UPLOADS_UNREADABLE_MESSAGE } from './chunk';
import { assertContentTypeApplied, OPTION_STEPS, setContentOptions } from './content-options';
import { confirmOnReviewPage } from './review-page';
import { findSubmitButton, sendForModeration } from './send';
import { selectTilesByContext } from './tiles';
import {
  applyCsv,
  hasMovedOn,
  log,
  openUploadsPage,
  PROPAGATION_MS,
  pause,
  readPageUploads,
  saveWork,
  throwIfStopped,
} from './uploads-page';

type Ids = ReadonlyMap<string, string>;

/** `ids` are those read after saving: an id from a listing may be a namesake's. Leaves the uploads page open. */
export async function confirmSent(chunk: Chunk, names: string[], ids: Ids, isRetried = false): Promise<void> {
  chunk.log(`── sent for moderation (${names.length} file(s)) ──`);
  for (const name of names) chunk.log(`  sent ${name} -> ${ids.get(name) ?? '(no upload-step id)'}`);
  const { targets, idless } = buildPageConfirmTargets(names, ids);
  chunk.leaveUnknown(idless, 'have no upload-step id');

  const review = await confirmOnReviewPage(chunk.page, targets, chunk.signal);
  if (review) {
    for (const line of describeSameNameOtherIds(targets, review.sameNameOtherIds)) chunk.log(line);
    // At once: a stop during the next read must not cost the record of what the portal has taken.
    chunk.log(`── recording ${review.confirmed.size} submitted (review-confirmed) ──`);
    await chunk.reportSubmitted([...review.confirmed.keys()], ids);
  }

  const open = names.filter((name) => chunk.outstanding.has(name));
  if (open.length === 0) return openUploadsPage(chunk.page);
  const uploads = (await postVerifySubmission(chunk.page, open, chunk, ids)) ?? endUnread(chunk, open);
  const { verified: gone, leftovers } = splitPageVerification(uploads, idless, review);
  const { verified, unknown } = resolveVerifiedNames(open, gone, review);
  if (!review) chunk.log(`── recording ${verified.length} submitted (uploads-page fallback) ──`);
  await chunk.reportSubmitted(verified, ids);
  chunk.leaveUnknown(unknown, 'gone from uploads but not listed in review');
  if (leftovers.length === 0) return;
  // Adobe's lists may only be slow.
  if (isRetried) return chunk.leaveUnknown(leftovers, 'still on the uploads page after the retry');

  chunk.log(`${leftovers.length} tiles still on portal — retrying once`);
  chunk.step('submit', `Retrying ${leftovers.length} stuck tiles…`);
  await retryLeftoverTiles(chunk, leftovers, ids).catch((error) => {
    // They are asked about also when the portal has gone on to another page meanwhile.
    if (!hasMovedOn(chunk.page, error)) throw error;
  });
  await confirmSent(chunk, leftovers, ids, true);
}

/** For the names that the chunk never accounted for. The page has sent none of them. */
export async function reconcile(chunk: Chunk): Promise<void> {
  const names = [...chunk.outstanding];
  chunk.log(`${names.length} files unaccounted for — reconciling`);
  const uploads = await postVerifySubmission(chunk.page, names, chunk);
  if (!uploads) throw new ChunkEnd(UPLOADS_UNREADABLE_MESSAGE);
  await chunk.giveUp(uploads.leftovers, 'Files on portal but could not be submitted');
  if (uploads.verified.length === 0) return;
  chunk.log(`${uploads.verified.length} files silently lost by Adobe (no tile, no ID)`);
  await chunk.onFailed?.(
    uploads.verified,
    'Silently lost by Adobe — reset to new: look under "Upload issues" there',
  );
}

/** Null when the page carries no records: a sign-in page lists nothing, and that is not "all gone". */
async function postVerifySubmission(
  page: Page,
  names: readonly string[],
  { onStep, signal }: { onStep?: StepReporter; signal?: AbortSignal },
  ids?: Ids,
): Promise<PostVerifyResult | null> {
  onStep?.('read-context', 'Post-verify: navigating to uploads page…');
  await openUploadsPage(page);
  await pause(PROPAGATION_MS, signal);
  onStep?.('read-context', 'Post-verify: reading portal state…');
  const uploads = await readPageUploads(page);
  if (!uploads) return null;
  const listed = new Set(tilesOf(names, uploads, ids).map(({ originalName }) => originalName));
  log(`Post-verify: ${names.length - listed.size} gone, ${listed.size} still on portal`);
  return {
    verified: names.filter((name) => !listed.has(name)),
    leftovers: names.filter((name) => listed.has(name)),
  };
}

async function retryLeftoverTiles(chunk: Chunk, names: string[], ids: Ids): Promise<void> {
  const { page, batch, signal, emit } = chunk;
  const label = `retry(${names.length})`;
  const step: StepReporter = (key, message) => chunk.onStep?.(key, `${label}: ${message}`);

  throwIfStopped(signal);
  step('upload-csv', 'Uploading retry CSV…');
  await applyCsv(page, batch.csvOf(new Set(names)), 'retry', signal);
  const tiles = tilesOf(names, (await readPageUploads(page)) ?? [], ids);
  if (tiles.length === 0) return log(`${label}: No tiles found on retry`);

  step('select-all', `Selecting ${tiles.length} tiles…`);
  const selected = await selectTilesByContext(
    page,
    tiles.map(({ id }) => id),
  );
  if (selected.size === 0) return log(`${label}: Could not select any tiles on retry`);
  await setContentOptions(page, batch, (option) => step('set-release', OPTION_STEPS[option]));
  step('save', 'Saving…');
  await saveWork(page, signal);
  const { ok, reason } = await assertContentTypeApplied(page, batch);
  if (!ok) return log(`${label}: Content type not verified on retry — ${reason}`);

  step('find-submit', 'Looking for submit button…');
  const button = await findSubmitButton(page);
  if (!button) return log(`${label}: Submit button not found on retry`);
  await sendForModeration(page, button, { step, signal, emit });
}

/** A file that was sent is known by its id: the retry must not send a second copy, or the user's own upload. */
function tilesOf(names: readonly string[], uploads: readonly PageUpload[], ids?: Ids): PageUpload[] {
  return listedUnder(names, uploads).filter(({ originalName, id }) => !ids || ids.get(originalName) === id);
}

function endUnread(chunk: Chunk, names: readonly string[]): never {
  chunk.leaveUnknown(names, 'could not be confirmed');
  throw new ChunkEnd(UPLOADS_UNREADABLE_MESSAGE);
}
