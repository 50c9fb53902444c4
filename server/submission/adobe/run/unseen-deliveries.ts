/*
 * Adobe lists a file only minutes after it came. A run that was stopped before then never learns its id, nor does one
 * during whose uploads the user submits the file himself. So the next run looks for it by its name.
 */
import { adobeStoreRead } from '../../../services/status-controller';
import { isPlaceOfDeleted } from '../../../services/storage/moved-files';
import { countOf, emitBrowser } from '../../core/run-voice';
import { transitsTo } from '../../core/same-name/in-transit';
import { settle } from '../../core/same-name/portal-session-memory';
import { sameNameKey } from '../../core/same-name/same-name-guard';
import { confirmAdobeReviewPages } from '../portal/requests/confirmation';
import { createAdobeBatchExecutor } from '../portal/requests/executor';
import { makeAdobeReviewPageReader, scanAdobePendingList } from '../portal/requests/lists';
import type { AdobeRun } from './context';
import { noteSends } from './open-sends';

export async function noteUnseenDeliveries({ session, signal, emit }: AdobeRun): Promise<void> {
  const transits = [...transitsTo('adobe').values()].filter(({ absPath }) => !isPlaceOfDeleted(absPath));
  const stored = adobeStoreRead.getStatusForFiles(transits.map(({ absPath }) => absPath));
  const unseen = transits.filter(({ absPath }) => !stored.get(absPath)?.status);
  if (unseen.length === 0) return;

  emitBrowser(emit, `Looking on Adobe for ${countOf(unseen.length)} that an earlier run uploaded…`);
  const exec = createAdobeBatchExecutor(session.page, { signal });
  const wantedKeys = new Set(unseen.map(({ name }) => sameNameKey(name)));
  const pending = await scanAdobePendingList(exec, { wantedKeys, signal });
  if (pending.kind === 'aborted') return;
  const isUnclaimed = (id: string | number) => !adobeStoreRead.findByFileId(String(id));
  const idOf = new Map(
    pending.entries
      .filter(({ id }) => isUnclaimed(id))
      .map(({ originalName, id }) => [sameNameKey(originalName), String(id)]),
  );
  const sends = unseen.map(({ name, absPath: path }) => ({ name, path, id: idOf.get(sameNameKey(name)) }));
  const targets = sends.flatMap(({ name, id }) => (id ? [] : { name, id: '' }));
  const { sameNameOtherIds } = await confirmAdobeReviewPages(targets, makeAdobeReviewPageReader(exec));
  // A name in review does not prove that it is this file, so that one waits for the user.
  const found = sends.filter(({ name, id }) => id || sameNameOtherIds.get(name)?.some(isUnclaimed));
  noteSends(found);
  for (const { name } of found) settle('adobe', [name]);
}
