/* Where a file was taken. */
import { basename, dirname } from 'node:path';
import { gpsEnabledForFolder, resolveZoom } from '../../../../common/library/gps-switches';
import type { FolderData } from '../../../../common/library/records';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { readDataTxt, updateFolderData } from '../../../services/metadata/folder-data';
import {
  extractGps,
  parseStoredCoords,
  resolveLocationForCoords,
} from '../../../services/metadata/places/geocoding';
import { getSetting } from '../../../services/storage/settings';
import { setting } from '../../core/settings';
import type { FolderHints } from './folder-context';

/**
 * The keys are those of the folder's hints, so a result can be spread straight over them;
 * spreading null changes nothing.
 */
type DetectedPlace = Pick<FolderData, 'gps-location' | 'gps-keywords'>;

export function isGpsOn(hints: FolderHints): boolean {
  // Any value of the setting but the exact text 'false' counts as on.
  return gpsEnabledForFolder(hints['gps-enabled'], setting('gpsDetectionEnabled') !== 'false');
}

/**
 * Looks up the file's position, else its folder's, and notes the place in the folder's hints. Never fails. Use what
 * it returns: by the time the hints are read again, another file of the folder may have noted its own place.
 */
export async function autoDetectAndSaveLocation(filePath: string): Promise<DetectedPlace | null> {
  const folder = dirname(filePath);
  const stored = await readDataTxt(folder).catch(() => null);
  // The position stored for the folder is parsed only when the file yields none of its own.
  const coords = (await extractGps(filePath)) ?? parseStoredCoords(stored?.['gps-coords']);
  if (!coords) return null;
  const { location, keywords } = await resolveLocationForCoords(
    coords.lat,
    coords.lon,
    resolveZoom(stored?.['gps-location-zoom'], getSetting('gpsLocationZoom'), 6),
    resolveZoom(stored?.['gps-keywords-zoom'], getSetting('gpsKeywordsZoom'), 18),
  );
  // Without a location nothing is noted, even if keywords were found.
  if (!location) return null;

  const place = { 'gps-location': location, 'gps-keywords': keywords.join(', ') };
  try {
    // Spreading the current data first keeps the folder's other keys, while both place keys are
    // replaced together.
    await updateFolderData(folder, (current) => ({ ...current, ...place }), { listEmptyKeys: false });
  } catch (error) {
    // A failed save is only logged, so the caller still gets the place for this file.
    debugError(
      'ai',
      `[autoDetectAndSaveLocation] ${basename(filePath)} — place not saved: ${errorText(error)}`,
    );
  }
  return place;
}

export async function resolveEditorialLocation(filePath: string, hints: FolderHints): Promise<string> {
  if (hints.location) return hints.location;
  // With GPS on, a place already in the hints spares a second lookup. With GPS off this is false,
  // so even a noted place is passed over and the settings decide.
  const detected =
    isGpsOn(hints) &&
    (hints['gps-location'] || (await autoDetectAndSaveLocation(filePath))?.['gps-location']);
  // An empty text falls through as well as a missing one, so the description never opens without a
  // place.
  return detected || setting('defaultCountry') || setting('editorialDefaultLocation') || 'Hong Kong';
}
