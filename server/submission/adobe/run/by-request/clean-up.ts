/*
 * Takes our own failed and surplus copies off the portal, so that its pending list stays a list of open work. Always
 * by id: an entry of the same name may be another folder's file, or the user's own upload. Nothing here throws, for
 * trouble with the clean-up must not hide the failure that called for it.
 */
import { errorText } from '../../../../lib/error-text';
import type { CleanupTarget, StepReporter } from '../../portal/batch-result';
import { leftOnAdobeLine, planSurplusDeletion } from '../../portal/leftovers';
import type { AdobeBatchExecutor } from '../../portal/requests/executor';
import { readAdobeListEntries } from '../../portal/requests/list-entries';
import { readAdobeUploadsForBatch } from '../../portal/requests/lists';
import { logApi } from '../../portal/requests/log';
import type { IdentifiedFile, SurplusCopy } from '../../portal/requests/save-payload';
import { deleteAdobeContent } from '../../portal/requests/write-station';

export interface CleanUp {
  exec: AdobeBatchExecutor;
  signal?: AbortSignal;
  onStep: StepReporter;
  /** The names whose same-name check read the whole list and found no conflict. No other is ever deleted. */
  cleanCheckedNames: ReadonlySet<string>;
  acceptedIds: ReadonlySet<string>;
  /** The slow way through the page. Answers the ids that it removed. */
  cleanupTiles(targets: CleanupTarget[]): Promise<Iterable<string>>;
}

/** Answers the names whose removal the portal confirmed. */
export async function clearCleanChecked(
  cleanUp: CleanUp,
  names: readonly string[],
  identified: readonly IdentifiedFile[],
): Promise<string[]> {
  const { cleanCheckedNames, acceptedIds, onStep } = cleanUp;
  const unchecked = names.filter((name) => !cleanCheckedNames.has(name));
  if (unchecked.length > 0) onStep('cleanup', leftOnAdobeLine(unchecked));
  const files = identified.filter(
    ({ deliveredName: name, id }) =>
      names.includes(name) && cleanCheckedNames.has(name) && !acceptedIds.has(String(id)),
  );
  const removed = await clearAdobeFilesFromPortal(cleanUp, files);
  return files.filter(({ id }) => removed.has(String(id))).map(({ deliveredName }) => deliveredName);
}

export async function deleteSurplusCopies(cleanUp: CleanUp, surplus: readonly SurplusCopy[]): Promise<void> {
  const { exec, signal, onStep } = cleanUp;
  const { toDelete, logOnly } = planSurplusDeletion(surplus, cleanUp);
  if (logOnly.length > 0)
    onStep(
      'cleanup',
      `Extra copies left on Adobe (their same-name check was not clean): ${logOnly.join(', ')}`,
    );
  const copies = await stillWaiting(cleanUp, toDelete);
  if (copies.length === 0 || signal?.aborted) return;
  onStep('cleanup', `Removing ${copies.length} extra same-name copy(ies) from the portal…`);
  const outcome = await deleteAdobeContent(exec, copies);
  logApi(
    `surplus delete: ${outcome.kind === 'done' ? `removed ${outcome.deletedIds.length}` : outcome.kind}`,
  );
}

async function clearAdobeFilesFromPortal(
  cleanUp: CleanUp,
  failed: readonly IdentifiedFile[],
): Promise<Set<string>> {
  const { exec, signal, onStep } = cleanUp;
  const removed = new Set<string>();
  const files = await stillWaiting(cleanUp, failed);
  if (files.length === 0 || signal?.aborted) return removed;
  onStep('cleanup', `Removing ${files.length} failed file(s) from the portal…`);
  const outcome = await deleteAdobeContent(exec, files);
  if (outcome.kind === 'aborted') return removed;
  if (outcome.kind === 'done') {
    for (const { id } of files) if (outcome.deletedIds.includes(id)) removed.add(String(id));
    onStep('cleanup', `Removed ${removed.size} failed file(s) from the portal`);
  } else {
    const why = outcome.kind === 'unavailable' ? outcome.reason : outcome.kind;
    logApi(`delete established nothing, falling back to the page-driven cleanup by id: ${why}`);
  }

  const left = files
    .map(({ deliveredName, id }) => ({ name: deliveredName, id: String(id) }))
    .filter(({ id }) => !removed.has(id));
  if (left.length === 0 || signal?.aborted) return removed;
  try {
    for (const id of await cleanUp.cleanupTiles(left)) removed.add(id);
  } catch (error) {
    logApi(`cleanup after failure did not complete: ${errorText(error)}`);
  }
  return removed;
}

/**
 * Without those that the user has submitted or deleted meanwhile. All, if the list cannot be read: those that stay bar
 * the next run.
 */
async function stillWaiting<Copy extends { id: number }>(
  { exec, signal }: CleanUp,
  copies: readonly Copy[],
): Promise<Copy[]> {
  if (copies.length === 0 || signal?.aborted) return [];
  const ids = copies.map(({ id }) => String(id));
  const listing = await readAdobeUploadsForBatch(exec, ids, ({ id }) => String(id));
  if (listing.kind !== 'ok') return [...copies];
  const listed = new Set(readAdobeListEntries(listing.body).map(({ id }) => id));
  return copies.filter(({ id }) => listed.has(id));
}
