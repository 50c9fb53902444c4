/*
 * Adobe lists a file only minutes after it came. A run that was stopped before then never learns its id, nor does one
 * during whose uploads the user submits the file himself. So the next run or chunk looks for it by its name.
 */
import { basename } from 'node:path';
import { adobeStoreRead } from '../../../services/status-controller';
import { isPlaceOfDeleted } from '../../../services/storage/moved-files';
import { countOf, emitBrowser } from '../../core/run-voice';
import { transitsTo } from '../../core/same-name/in-transit';
import { recordInFlight, settle } from '../../core/same-name/portal-session-memory';
import { sameNameKey } from '../../core/same-name/same-name-guard';
import { readPageUploads } from '../portal/page/uploads-page';
import { confirmAdobeReviewPages } from '../portal/requests/confirmation';
import { createAdobeBatchExecutor } from '../portal/requests/executor';
import { makeAdobeReviewPageReader, scanAdobePendingList } from '../portal/requests/lists';
import type { AdobeRun } from './context';
import { noteSends } from './open-sends';

/** For a list that cannot be read. It may never be. */
const MOST_WAIT_MS = 24 * 3_600_000;

export async function noteUnseenDeliveries({ session, signal, emit }: AdobeRun): Promise<void> {
  const transits = [...transitsTo('adobe').values()].filter(({ absPath }) => !isPlaceOfDeleted(absPath));
  const stored = adobeStoreRead.getStatusForFiles(transits.map(({ absPath }) => absPath));
  const unseen = transits.filter(({ absPath }) => !stored.get(absPath)?.status);
  if (unseen.length === 0) return;

  emitBrowser(emit, `Looking on Adobe for ${countOf(unseen.length)} uploaded earlier…`);
  const exec = createAdobeBatchExecutor(session.page, { signal });
  const wantedKeys = new Set(unseen.map(({ name }) => sameNameKey(name)));
  const pending = await scanAdobePendingList(exec, { wantedKeys, signal });
  if (pending.kind === 'aborted') return;
  // The open page shows the newest entries also when the list cannot be asked for.
  const shown = pending.complete ? [] : ((await readPageUploads(session.page)) ?? []);
  const isUnclaimed = (id: string | number) => !adobeStoreRead.findByFileId(String(id));
  const idOf = new Map(
    [...pending.entries, ...shown]
      .filter(({ id }) => isUnclaimed(id))
      .map(({ originalName, id }) => [sameNameKey(originalName), String(id)]),
  );
  const sends = unseen.map(({ name, absPath: path, dueAt }) => ({
    name,
    path,
    id: idOf.get(sameNameKey(name)),
    dueAt,
  }));
  const targets = sends.flatMap(({ name, id }) => (id ? [] : { name, id: '' }));
  const { sameNameOtherIds, hasUnreadablePage } = await confirmAdobeReviewPages(
    targets,
    makeAdobeReviewPageReader(exec),
  );
  if (signal.aborted) return;
  // A name in review does not prove that it is this file, so that one waits for the user.
  const found = sends.filter(({ name, id }) => id || sameNameOtherIds.get(name)?.some(isUnclaimed));
  noteSends(found, (path) => path);
  for (const { name } of found) settle('adobe', [name]);
  // While a human check is due no list is shown, and only a submit brings it up.
  const isUnread = hasUnreadablePage && (await exec.ensureCleared()).kind === 'cleared';
  for (const send of sends) {
    const names = new Set([send.name, basename(send.path)]);
    const mayBeThere = !found.includes(send) && Date.now() < send.dueAt + (isUnread ? MOST_WAIT_MS : 0);
    if (mayBeThere && (isUnread || names.size > 1)) recordInFlight('adobe', names);
  }
}
