import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorTrace } from '../../../lib/error-text';
import { getLogger } from '../../../lib/logger/registry';
import { isVideoFile } from '../../sources/scanner';
import { getDb, prepared } from '../../storage/database';
import { metadataFromTags, readTags } from '../embedded/embedded-import';
import type { EmbeddedTags } from '../embedded/embedded-tags';
import { countryCodeAt, countryCodesAround, countryName, loadBorders } from './borders';
import { readForRepair } from './read-for-repair';

/*
 * Earlier versions knew one town for each 40 km, and stored its country for the whole region: Nice was in Monaco. This
 * looks once at each file that had a country then, and corrects what can have come about in that way.
 */

const ERROR_KM = 60;

/** Goes on where the last start left off. Files that cannot be read for now are left to the next one. */
export async function repairNeighbourCountries(): Promise<void> {
  const log = getLogger('db');
  const started = stops;
  let corrected = 0;
  try {
    const rows = getDb()
      .prepare<[], { path: string; country: string }>(
        'SELECT file_path AS path, country FROM image_metadata WHERE doubts_country = 1',
      )
      .all();
    for (const { path, country } of rows) {
      // No country was ever taken from a video.
      const tags = isVideoFile(path) ? null : await readForRepair(path, readTags);
      if (stops !== started) return;
      if (tags !== 'unreadable' && tags !== 'gone') {
        const right = tags && typeof tags === 'object' ? await correctCountry(tags, country) : country;
        // Unless the user has set another country meanwhile.
        prepared(
          'UPDATE image_metadata SET country = ?, doubts_country = 0 WHERE file_path = ? AND country = ?',
        ).run(right, path, country);
        if (right !== country) corrected += 1;
      }
      // One file after the other, with requests let in between: the drive may be a slow share.
      await nextTurn();
    }
    if (rows.length > 0)
      log.info(`Looked at the countries of ${rows.length} file(s), corrected ${corrected}`);
  } catch (error) {
    log.error('The repair of stored countries failed', { corrected, error: errorTrace(error) });
  }
}

let stops = 0;

export function stopCountryRepair(): void {
  stops += 1;
}

/** The country that the position lies in, if the stored one is its neighbour and the file itself names none. */
async function correctCountry(tags: EmbeddedTags, stored: string): Promise<string> {
  const { position } = tags;
  if (!position || metadataFromTags(tags).country) return stored;
  const borders = await loadBorders();
  const code = countryCodeAt(borders, position.lat, position.lon);
  const around = countryCodesAround(borders, position.lat, position.lon, ERROR_KM);
  return code && around.map(countryName).includes(stored) ? countryName(code) : stored;
}
