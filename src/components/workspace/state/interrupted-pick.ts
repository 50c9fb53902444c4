import { forgetStored, readStoredRecord } from '../../../lib/shell/page-storage';

/**
 * Written just before the system's file picker opens, and removed when it is back. On phones and tablets also written
 * for an upload, then without a time, and removed once the user has seen what failed.
 */
export const PICKER_RECOVERY_KEY = 'picker-recovery';
const RECOVERY_WINDOW_MS = 60_000;

/**
 * Some systems throw the page away while a picker is open, and phones also in the middle of an upload. The folder that
 * was to get the files is open again after that; each entry serves once.
 */
export function takeInterruptedPick(now: number): { folder: string; files: string[] } | null {
  const entry = readStoredRecord(PICKER_RECOVERY_KEY);
  forgetStored(PICKER_RECOVERY_KEY);
  const { folder, ts, files } = entry ?? {};
  const isFresh = ts === undefined || (typeof ts === 'number' && now - ts < RECOVERY_WINDOW_MS);
  if (!isFresh || typeof folder !== 'string' || folder === '') return null;
  return { folder, files: Array.isArray(files) ? files.map(String) : [] };
}
