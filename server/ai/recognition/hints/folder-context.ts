/* What a folder's data.txt tells the model. */
import { dirname } from 'node:path';
import type { FolderData } from '../../../../common/library/records';
import { keyLines, readFolderText } from '../../../services/metadata/folder-data';

/** Only keys that have a value, in the order of the file, which is the order in which the model reads them. */
export type FolderHints = Partial<FolderData>;

/** These shape the result, and never reach the model. */
const FALLBACK_ONLY_KEYS: ReadonlySet<string> = new Set<keyof FolderData>([
  'category',
  'category2',
  'gps-enabled',
  'gps-location-zoom',
  'gps-keywords-zoom',
  'shoot-date',
  'shoot-date-auto',
  'title-prefix',
  'desc-prefix',
]);

const ALLOWED_KEYS: ReadonlySet<string> = new Set([
  ...['prefix', 'description', 'keywords', 'location', 'gps-keywords', 'gps-location'],
  ...FALLBACK_ONLY_KEYS,
]);

/** The hints of the folder that holds the file; none when they cannot be read. */
export async function readFolderData(filePath: string): Promise<FolderHints> {
  const text = await readFolderText(dirname(filePath)).catch(() => '');
  return Object.fromEntries(keyLines(text).filter(([key, value]) => value && ALLOWED_KEYS.has(key)));
}

/** The user's own location wins over the detected one; keywords of both kinds are joined. */
export function formatFolderContext(data: FolderHints): string {
  const { 'gps-keywords': gpsKeywords, 'gps-location': gpsLocation, ...hints } = data;
  if (gpsKeywords) hints.keywords = [hints.keywords, gpsKeywords].filter(Boolean).join(', ');
  if (gpsLocation) hints.location ||= gpsLocation;
  const lines = Object.entries(hints)
    .filter(([key, value]) => value && !FALLBACK_ONLY_KEYS.has(key))
    .map(([key, value]) => `${key}: ${value}`);
  return lines.length > 0 ? ['Hints for image:', ...lines].join('\n') : '';
}

export function withShotSpeed(context: string, shotSpeed: string | null | undefined): string {
  if (!shotSpeed || shotSpeed === 'Real Time') return context;
  return `${context || 'Hints for video:'}\nVideo type: ${shotSpeed.toLowerCase()}`;
}
