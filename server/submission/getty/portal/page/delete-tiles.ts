import { waitUntil } from '../../../browser/page-steps';
import { logAs } from '../log';
import { CARD_SEL, DELETE_OK_SEL, DELETE_SEL } from '../selectors';
import { appears, countMatches, dismissPopups, isAtBatch, press, type RunBatch } from './steps';
import { isInReview, namesOf, ownAmong, readTiles, toggleTiles } from './tiles';

export interface DeleteNonReviewResult {
  /** The tiles that were to go. */
  expected: number;
  /** How far the number of tiles dropped. Only this proves a deletion. */
  removed: number;
  /** File names, as the portal showed them. */
  removedFileIds: string[];
  /** The user has files of their own in the batch. */
  hasOthers?: boolean;
  /** Why nothing was deleted. */
  reason?: 'selection-count-mismatch' | 'delete-button-unavailable' | 'confirm-dialog-not-found';
}

const POST_DELETE_POLL_INTERVAL_MS = 500;
const POST_DELETE_POLL_TIMEOUT_MS = 15_000;

const log = (line: string) => logAs('getty-submit')(`deleteNonReview: ${line}`);

/** Deletes every tile of the run that did not reach review, and nothing at all unless exactly those are selected. */
export async function deleteNonReviewTiles(
  batch: RunBatch,
  signal?: AbortSignal,
): Promise<DeleteNonReviewResult> {
  const { page } = batch;
  const before = await readTiles(batch);
  const own = ownAmong(batch, before, 'name');
  const targets = own.filter((tile) => !isInReview(tile));
  const expected = targets.length;
  const names = namesOf(targets);
  const untouched = { expected, removed: 0, removedFileIds: [], hasOthers: own.length < before.length };
  log(`beforeCount=${before.length}, attempted=${expected}, filenames=[${names.join(', ')}]`);
  if (expected === 0) return untouched;

  const unselected = targets.filter(({ selected }) => !selected);
  await toggleTiles(page, unselected);
  const selected = (await readTiles(batch)).filter((tile) => tile.selected);
  if (selected.length !== expected || selected.some(isInReview)) {
    log(
      `selection-count-mismatch — attempted=${expected}, verified=${selected.length}. Aborting without clicking delete.`,
    );
    return { ...untouched, reason: 'selection-count-mismatch' };
  }

  await dismissPopups(page);
  if (!(await appears(page, DELETE_SEL, { timeout: 5000, label: 'wait-for-delete-button', signal }))) {
    log('delete button not found or disabled — skipping deletion');
    return { ...untouched, reason: 'delete-button-unavailable' };
  }
  if (!isAtBatch(batch)) return { ...untouched, reason: 'delete-button-unavailable' };
  await press(page, DELETE_SEL);
  log('clicked delete button');
  const dialog = { timeout: 10_000, label: 'wait-for-delete-dialog', signal };
  if (!(await appears(page, DELETE_OK_SEL, dialog)) || !isAtBatch(batch)) {
    log('confirm dialog not found — cannot verify deletion');
    return { ...untouched, reason: 'confirm-dialog-not-found' };
  }
  await press(page, DELETE_OK_SEL);
  log('clicked confirm (YES, DELETE)');

  const target = before.length - expected;
  await waitUntil(async () => (await countMatches(page, CARD_SEL)) <= target, {
    timeout: POST_DELETE_POLL_TIMEOUT_MS,
    interval: POST_DELETE_POLL_INTERVAL_MS,
    label: 'wait-for-tiles-deleted',
    signal,
  });
  const after = await readTiles(batch);
  // The user has gone to another page meanwhile, whose tiles do not tell whether any of these were deleted.
  if (!isAtBatch(batch)) return untouched;
  const removed = Math.max(0, Math.min(expected, before.length - after.length));
  log(
    removed === expected
      ? `DOM delta achieved — afterCount=${after.length}, target=${target}`
      : `partial/no removal — expected=${expected}, removed=${removed}, afterCount=${after.length}`,
  );
  const left = new Set(namesOf(after));
  const removedFileIds = names.filter((name) => !left.has(name));
  log(`result expected=${expected}, removed=${removed}, removedFileIds=[${removedFileIds.join(', ')}]`);
  return { ...untouched, removed, removedFileIds };
}
