/* Submits a delivered chunk as a person would: upload its CSV, select its tiles, set the options, save, send. */
import {
  ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR,
  ADOBE_SUBMIT_DISABLED_MESSAGE,
} from '../../../../../common/agencies/adobe';
import { ABORTED_ERROR } from '../../../../../common/jobs/history';
import { errorText } from '../../../../lib/error-text';
import { safeReload } from '../../../browser/navigation';
import type { BatchSubmitResult, PageUpload } from '../batch-result';
import { listedUnder, tellCopies } from '../names';
import { ADOBE_LOGIN_ERRORS } from '../session/login';
import { isAtSignIn } from '../session/session-check';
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
import {
  applyCsv,
  hasMovedOn,
  onceMoreIfMoved,
  openUploadsPage,
  pause,
  readPageUploads,
  saveWork,
  throwIfStopped,
} from './uploads-page';

const CSV_ATTEMPTS = 3;
const CSV_RETRY_MS = 60_000;
const MAX_SAVING_SECONDS = 30;
const NONE_LISTED_MESSAGE = 'No images found on portal after retries: look under "Upload issues" there';

/** Reports files as they are decided, and never throws. A dry run, the default, stops before Submit. */
export async function submitOnPage(options: PageSubmitOptions): Promise<BatchSubmitResult> {
  const chunk = startChunk(options);
  const { page, result, outstanding, signal } = chunk;
  try {
    await uploadCsvUntilListed(chunk);
    const goesOn = await submitGroup(chunk);
    // The page lists only so many tiles, and a file may be listed late.
    if (goesOn && outstanding.size > 0) {
      await pause(3000, signal);
      chunk.step('read-context', 'Match loop #2 — reading page…');
      await submitGroup(chunk);
    }
    if (outstanding.size > 0) await reconcile(chunk);
    await openUploadsPage(page);
    result.success = true;
    chunk.log(`Done. Total submitted: ${result.imagesSubmitted}`);
  } catch (error) {
    result.error = signal?.aborted ? ABORTED_ERROR : errorText(error);
    chunk.log(`Error — ${result.error}`);
    if (signal?.aborted) return result;
    const sent = [...outstanding].filter((name) => chunk.sent.has(name));
    chunk.leaveUnknown(sent, 'may be in review');
    if (!(error instanceof ChunkEnd) && !chunk.dryRun) await chunk.removeTiles([...outstanding]);
  }
  return result;
}

async function uploadCsvUntilListed(chunk: Chunk): Promise<void> {
  const { page, batch, outstanding, signal, step } = chunk;
  // The CSV writes on every file of its names, also the user's. A load that fails once must not cost the whole batch.
  await openUploadsPage(page).catch(() => openUploadsPage(page));
  await readOutstanding(chunk);
  for (let attempt = 1; outstanding.size > 0; attempt++) {
    const turn = `${attempt}/${CSV_ATTEMPTS}`;
    throwIfStopped(signal);
    step('upload-csv', `Uploading CSV (attempt ${turn})…`);
    await applyCsv(page, batch.csvOf(outstanding), batch.contentType, signal);
    step('read-context', `Reading page (attempt ${turn})…`);
    const matches = await readOutstanding(chunk);
    chunk.log(`attempt ${attempt}: ${matches.length} of ${outstanding.size} matched`);
    if (matches.length > 0 || outstanding.size === 0) return;
    if (isAtSignIn(page)) throw new ChunkEnd(ADOBE_LOGIN_ERRORS.signInNeeded);
    if (attempt === CSV_ATTEMPTS) {
      throw new ChunkEnd((await readPageUploads(page)) ? NONE_LISTED_MESSAGE : UPLOADS_UNREADABLE_MESSAGE);
    }
    step('wait-retry', `No images found, retrying in 60s (${turn})…`);
    await pause(CSV_RETRY_MS, signal);
  }
}

/** Whether another group may follow. What it leaves outstanding is looked at once more in the end. */
async function submitGroup(chunk: Chunk): Promise<boolean> {
  const decide = await onceMoreIfMoved(chunk.page, () => fillIn(chunk));
  return decide();
}

/** Gives what is to become of the group, the sending included: on another page nothing of it would be selected. */
async function fillIn(chunk: Chunk): Promise<() => Promise<boolean>> {
  const { page, batch, signal, step } = chunk;
  throwIfStopped(signal);
  const { own: group, surplus } = tellCopies(await readOutstanding(chunk), chunk.sentAgain);
  chunk.ledger.recordTiles(group);
  // Of a file that a request has sent, any copy may be the one in review.
  const unsent = surplus.filter(({ originalName }) => !chunk.sent.has(originalName));
  await removeSurplusDuplicates(page, unsent, chunk);
  const names = group.map(({ originalName }) => originalName);
  chunk.onListed?.(new Map(group.map(({ originalName, id }) => [originalName, id])));
  chunk.log(`${group.length} of ${chunk.outstanding.size} remaining matched`);
  if (group.length === 0) return async () => false;
  const fail = (reason: string) => async () => {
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
  // A surplus tile that was just deleted is still listed, and the user may have uploaded a namesake since.
  const kept = new Set(group.map(({ id }) => id));
  const listed = (await readListed(chunk)).filter(({ id }) => kept.has(id));
  const ids = new Map(listed.map(({ originalName, id }) => [originalName, id]));
  chunk.ledger.recordIdMap(ids);

  const { ok, reason } = await assertContentTypeApplied(page, batch);
  if (!ok) {
    return async () => {
      step('find-submit', `Content type not verified (${reason})`);
      await chunk.giveUp(names, `Content type not verified: ${reason}`);
      throw new ChunkEnd(ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR);
    };
  }
  step('find-submit', 'Looking for submit button…');
  let button = await findSubmitButton(page);
  if (!button) return fail('Submit button not found');

  if (chunk.dryRun) {
    return async () => {
      chunk.onStep?.('find-submit', `DRY RUN ${chunk.label}: Submit button found — not clicking.`);
      await chunk.reportSubmitted(names, ids, selected.size);
      if (chunk.outstanding.size === 0) return false;
      await safeReload(page, { waitForSelector: ADOBE_PAGE_SHELL_SELECTOR, timeout: 15_000 });
      return true;
    };
  }
  for (let seconds = 0; await isSubmitDisabled(button); seconds++) {
    if (seconds === MAX_SAVING_SECONDS) {
      return async () => {
        step('find-submit', 'Submit button disabled — cleaning up this batch');
        await chunk.giveUp(names, ADOBE_SUBMIT_DISABLED_MESSAGE);
        throw new ChunkEnd(ADOBE_SUBMIT_DISABLED_MESSAGE);
      };
    }
    await pause(1000, signal);
    // The page may draw another one once it has saved.
    button = (await findSubmitButton(page)) ?? button;
  }
  const submit = button;
  return async () => {
    throwIfStopped(signal);
    chunk.onSending?.(new Map(names.map((name) => [name, ids.get(name)])));
    for (const name of names) chunk.sent.add(name);
    await sendForModeration(page, submit, chunk).catch((error) => {
      // What became of the files is asked also when the portal has gone on to another page meanwhile.
      if (!hasMovedOn(page, error)) throw error;
    });
    await confirmSent(chunk, names, ids);
    return true;
  };
}

/** Without those whose names the user's own files bear as well: these are decided now. */
async function readOutstanding(chunk: Chunk): Promise<PageUpload[]> {
  const listed = await readListed(chunk);
  chunk.leaveShared(tellCopies(listed, chunk.sentAgain).shared);
  return listed.filter(({ originalName }) => chunk.outstanding.has(originalName));
}

async function readListed({ page, outstanding, acceptedIds }: Chunk): Promise<PageUpload[]> {
  const uploads = (await readPageUploads(page)) ?? [];
  // A namesake from another folder stays listed for a while after it was accepted.
  const open = uploads.filter(({ id }) => !acceptedIds?.has(id));
  return listedUnder(outstanding, open);
}
