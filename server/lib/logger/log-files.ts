import { join } from 'node:path';
import { localDay } from '../../../common/local-time';
import { getAppDataDir } from '../app-data-dir';

/** One JSON-lines file a local day; `.1` holds the older part of a very busy one. */
export const DAY_FILE_RE = /^(\d{4}-\d{2}-\d{2})\.jsonl(?:\.1)?$/;

export function resolveLogDir(): string {
  return join(getAppDataDir(), 'log');
}

export function dayFileName(date: string): string {
  return `${date}.jsonl`;
}

/** The local calendar date as YYYY-MM-DD, `daysBack` days before `time`. */
export function localDate(time: Date, daysBack = 0): string {
  return localDay(new Date(time.getFullYear(), time.getMonth(), time.getDate() - daysBack));
}
