import { t } from 'i18next';
import type { EnrichedFile } from '../../../common/library/records';
import { describeServerError } from '../client/api';
import { getClientLogger } from '../client/client-log';
import { flushPendingSettingWrites } from '../client/pending-writes';
import { fetchHitRecords } from '../search/lookups';
import { notify } from '../shell/toast';
import { leftFileIn, numbersOf } from './numbers';

/**
 * These same files, as they are once everything that was typed has been stored. A text that is still on its way when a
 * button is pressed makes its file look incomplete, and the AI would write over it. Those that have left since they
 * were chosen are missing; the user has been told.
 */
export async function filesAsStored(
  files: readonly EnrichedFile[],
  { toSubmit = false } = {},
): Promise<readonly EnrichedFile[]> {
  await flushPendingSettingWrites();
  if (files.length === 0) return files;
  try {
    const paths = files.map(({ path }) => path);
    const read = () => fetchHitRecords(paths, { numbers: numbersOf(files), toSubmit });
    const { enriched } = await read().catch((error) => {
      if (!toSubmit || leftFileIn(error)) throw error;
      // A phone that falls asleep breaks a long wait off, and nobody would be asked about copies.
      return read();
    });
    const stored = new Map(enriched.map((record) => [record.path, record]));
    return files.flatMap((file) => {
      const record = stored.get(file.path);
      return record ? { ...record, ...factsOfDisk(file) } : [];
    });
  } catch (error) {
    if (leftFileIn(error)) {
      notify.error(describeServerError(error, t));
      return [];
    }
    // Whoever goes on asks the server in any case, and hears then that it is away.
    getClientLogger('files').warn('Files could not be read again', { op: 'reread', error: String(error) });
    return files;
  }
}

/** Then the user knows why nothing is sent, and any other reason would cover that one. */
export const haveAllLeft = (chosen: readonly EnrichedFile[], stored: readonly EnrichedFile[]) =>
  chosen.length > 0 && stored.length === 0;

/** What the database does not know, and which file was chosen: it may have left its path since. */
function factsOfDisk(file: EnrichedFile) {
  const { number, name, size, modifiedTime, createdTime, mediaType, sourceUnavailable } = file;
  const { duration, videoWidth, videoHeight, videoCodec, videoFps, videoBitrate } = file;
  const video = { duration, videoWidth, videoHeight, videoCodec, videoFps, videoBitrate };
  const chosen = number === undefined ? {} : { number };
  return { ...chosen, name, size, modifiedTime, createdTime, mediaType, sourceUnavailable, ...video };
}
