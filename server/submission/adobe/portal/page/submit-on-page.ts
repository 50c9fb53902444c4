/* Submits a delivered chunk as a person would: upload its CSV, select its tiles, set the options, save, send. */
import {
  ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR,
  ADOBE_SUBMIT_DISABLED_MESSAGE,
} from '../../../../../common/agencies/adobe';
import { ABORTED_ERROR } from '../../../../../common/jobs/history';
import { errorText } from '../../../../lib/error-text';
import { isLoginPage } from '../../../browser/login-page';
import { safeReload } from '../../../browser/navigation';
import type { BatchSubmitResult, PageUpload } from '../batch-result';
import { dedupeByOriginalName, listedUnder } from '../names';
import { ADOBE_LOGIN_ERRORS } from '../session/login';
import { ADOBE_PAGE_SHELL_SELECTOR } from '../urls';
import { confirmSent, reconcile } from './after-send';
import {
  type Chunk,
  ChunkEnd,
  type PageSubmitOptions,
  startChunk,
  UPLOADS_UNREADABLE_MESSAGE,
} from './chunk';
import { assertContentTypeApplied, OPTION_STEPS, setContentOptions } from './content-options';
import { findSubmitButton, isSubmitDisabled, sendForModeration } from './send';
import { removeSurplusDuplicates, selectTilesByContext } from './tiles';
import { applyCsv, openUploadsPage, pause, readPageUploads, saveWork, throwIfStopped } from './uploads-page';

const CSV_ATTEMPTS = 3;
const CSV_RETRY_MS = 60_000;

/** Reports files as they are decided, and never throws. A dry run, the default, stops before Submit. */
export async function submitOnPage(options: PageSubmitOptions): Promise<BatchSubmitResult> {
  const chunk = startChunk(options);
  const { page, result, outstanding, signal } = chunk;
  try {
    const goesOn = await submitGroup(chunk, await uploadCsvUntilListed(chunk));
    // The page lists only so many tiles, and a file may be listed late.
    if (goesOn && outstanding.size > 0) {
      await pause(3000, signal);
      chunk.step('read-context', 'Match loop #2 — reading page…');
      await submitGroup(chunk, await readOutstanding(chunk));
    }
    if (outstanding.size > 0) await reconcile(chunk);
    await openUploadsPage(page);
    result.success = true;
    chunk.log(`Done. Total submitted: ${result.imagesSubmitted}`);
  } catch (error) {
    result.error = signal?.aborted ? ABORTED_ERROR : errorText(error);
    chunk.log(`Error — ${result.error}`);
    const isUnforeseen = !signal?.aborted && !(error instanceof ChunkEnd);
    // The tile of a file that Adobe has taken stays for a while, and a removed file would be sent again.
    const unsent = [...outstanding].filter((name) => !chunk.sent.has(name));
    if (isUnforeseen && !chunk.dryRun) await chunk.removeTiles(unsent);
  }
  return result;
}

async function uploadCsvUntilListed(chunk: Chunk): Promise<PageUpload[]> {
  const { page, batch, signal, step } = chunk;
  for (let attempt = 1; ; attempt++) {
    const turn = `${attempt}/${CSV_ATTEMPTS}`;
    throwIfStopped(signal);
    step('upload-csv', `Uploading CSV (attempt ${turn})…`);
    await applyCsv(page, batch.csvContent, batch.contentType, signal);
    step('read-context', `Reading page (attempt ${turn})…`);
    const matches = await readOutstanding(chunk);
    chunk.log(`attempt ${attempt}: ${matches.length} of ${chunk.outstanding.size} matched`);
    if (matches.length > 0) return matches;
    if (isLoginPage(page.url())) throw new ChunkEnd(ADOBE_LOGIN_ERRORS.signInNeeded);
    if (attempt === CSV_ATTEMPTS) {
      const isRead = await readPageUploads(page);
      throw new ChunkEnd(isRead ? 'No images found on portal after retries' : UPLOADS_UNREADABLE_MESSAGE);
    }
    step('wait-retry', `No images found, retrying in 60s (${turn})…`);
    await pause(CSV_RETRY_MS, signal);
  }
}

/** Whether another group may follow. What it leaves outstanding is looked at once more in the end. */
async function submitGroup(chunk: Chunk, candidates: PageUpload[]): Promise<boolean> {
  const { page, batch, signal, step } = chunk;
  throwIfStopped(signal);
  chunk.ledger.recordTiles(candidates);
  const group = await removeSurplusDuplicates(page, candidates, chunk);
  const names = group.map(({ originalName }) => originalName);
  chunk.onListed?.(new Map(group.map(({ originalName, id }) => [originalName, id])));
  chunk.log(`${group.length} of ${chunk.outstanding.size} remaining matched`);
  if (group.length === 0) return false;
  const fail = async (reason: string) => {
    chunk.log(reason);
    await chunk.onFailed?.(names, reason);
    return false;
  };

  step('select-all', `Selecting ${group.length} tiles…`);
  const selected = await selectTilesByContext(
    page,
    group.map(({ id }) => id),
  );
  if (selected.size === 0) return fail('Could not select tiles on portal');
  await setContentOptions(page, batch, (option) =>
    step('set-release', option === 'illustration' ? OPTION_STEPS.illustration : 'Setting flags…'),
  );
  throwIfStopped(signal);
  step('save', 'Saving…');
  await saveWork(page, signal);

  step('extract-ids', 'Extracting file IDs…');
  // A surplus tile that was just deleted is still listed, after its keeper.
  const keepers = dedupeByOriginalName(await readOutstanding(chunk)).unique;
  const ids = new Map(keepers.map(({ originalName, id }) => [originalName, id]));
  chunk.ledger.recordIdMap(ids);

  const { ok, reason } = await assertContentTypeApplied(page, batch);
  if (!ok) {
    step('find-submit', `Content type not verified (${reason}) — stopping run`);
    await chunk.giveUp(names, `Content type not verified: ${reason}`);
    throw new ChunkEnd(ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR);
  }
  step('find-submit', 'Looking for submit button…');
  const button = await findSubmitButton(page);
  if (!button) return fail('Submit button not found');

  if (chunk.dryRun) {
    chunk.onStep?.('find-submit', `DRY RUN ${chunk.label}: Submit button found — not clicking.`);
    await chunk.reportSubmitted(names, ids, selected.size);
    if (chunk.outstanding.size === 0) return false;
    await safeReload(page, { waitForSelector: ADOBE_PAGE_SHELL_SELECTOR, timeout: 15_000 });
    return true;
  }
  if (await isSubmitDisabled(button)) {
    step('find-submit', 'Submit button disabled — cleaning up this batch');
    await chunk.giveUp(names, ADOBE_SUBMIT_DISABLED_MESSAGE);
    throw new ChunkEnd(ADOBE_SUBMIT_DISABLED_MESSAGE);
  }
  throwIfStopped(signal);
  chunk.onSending?.(new Map(names.map((name) => [name, ids.get(name)])));
  for (const name of names) chunk.sent.add(name);
  await sendForModeration(page, button, chunk);
  await confirmSent(chunk, names, ids);
  return true;
}

async function readOutstanding({ page, outstanding, acceptedIds }: Chunk): Promise<PageUpload[]> {
  const uploads = (await readPageUploads(page)) ?? [];
  // A namesake from another folder stays listed for a while after it was accepted.
  const open = uploads.filter(({ id }) => !acceptedIds?.has(id));
  return listedUnder(outstanding, open);
}
