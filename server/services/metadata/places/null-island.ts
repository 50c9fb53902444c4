import { dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { normalizePath } from '../../../../common/paths';
import { errorTrace } from '../../../lib/error-text';
import { getLogger } from '../../../lib/logger/registry';
import { getDb, prepared } from '../../storage/database';
import { getSetting, setSetting } from '../../storage/settings';
import { readGpsPosition } from '../embedded/embedded-tags';
import { updateFolderData } from '../folder-data';
import { isNoFixPosition } from './geocoding';
import { readForRepair } from './read-for-repair';

/*
 * Cameras without a satellite fix write the position 0, 0. Earlier versions took it for a place, the nearest to
 * which is in Ghana, and stored that as the country of files and the location of folders. This takes it back.
 */

const REPAIR_DONE_KEY = 'nullIslandCountryRepairDone';
const COUNTRY = 'Ghana';
const LOCATION = 'Takoradi, Ghana';
const KEYWORDS = 'Takoradi';

interface RepairResult {
  /** Files whose country was cleared. */
  cleared: number;
  /** Files that could not be checked; the next start tries again. */
  skipped: number;
}

/** Runs at every start until one pass could check all files. */
export async function repairNullIslandCountries(): Promise<RepairResult> {
  const result: RepairResult = { cleared: 0, skipped: 0 };
  const log = getLogger('db');
  try {
    if (getSetting(REPAIR_DONE_KEY) === 'true') return result;
    const folders = await clearCountries(result);
    let cleaned = 0;
    for (const folder of folders) if (await clearFolderPair(folder)) cleaned += 1;

    const isDone = result.skipped === 0;
    if (isDone) setSetting(REPAIR_DONE_KEY, 'true');
    log.info(
      `Null-island country repair: cleared ${result.cleared} row(s), cleaned ${cleaned} folder data.txt, ` +
        `skipped ${result.skipped}, ${isDone ? 'done' : 'will retry next start'}`,
    );
  } catch (error) {
    log.error('Null-island country repair failed', { ...result, error: errorTrace(error) });
  }
  return result;
}

/** Counts into `result` and returns the folders of the files that it cleared. */
async function clearCountries(result: RepairResult): Promise<Iterable<string>> {
  const folders = new Map<string, string>();
  const paths = getDb()
    .prepare<string, string>('SELECT file_path FROM image_metadata WHERE country = ?')
    .pluck()
    .all(COUNTRY);
  for (const path of paths) {
    const position = await readForRepair(path, readGpsPosition);
    if (position === 'unreadable') result.skipped += 1;
    if (position && typeof position === 'object' && isNoFixPosition(position.lat, position.lon)) {
      // Unless the user has set another country meanwhile.
      const { changes } = prepared(
        `UPDATE image_metadata SET country = '' WHERE file_path = ? AND country = ?`,
      ).run(path, COUNTRY);
      result.cleared += changes;
      const folder = dirname(path);
      if (changes > 0 && !folders.has(normalizePath(folder))) folders.set(normalizePath(folder), folder);
    }
    // One file after the other, with requests let in between: the drive may be a slow share.
    await nextTurn();
  }
  return folders.values();
}

/** Takes the place out of the folder's hints when it is exactly the one that the detection wrote. */
async function clearFolderPair(folder: string): Promise<boolean> {
  try {
    const { wasWritten } = await updateFolderData(folder, (data) =>
      data['gps-location'] === LOCATION && data['gps-keywords'] === KEYWORDS
        ? { ...data, 'gps-location': '', 'gps-keywords': '' }
        : null,
    );
    return wasWritten;
  } catch {
    return false;
  }
}
