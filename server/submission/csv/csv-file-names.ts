import { basename, resolve } from 'node:path';
import { clockTime, localDay } from '../../../common/local-time';

/** The folder's own name with "_" for every unit that is not safe everywhere; "export" for a root. */
export function safeCsvBase(folder: string): string {
  return basename(resolve(folder)).replace(/[^\w-]/g, '_') || 'export';
}

/** The name of a CSV file that a run keeps. The stamp keeps it from replacing the user's own export. */
export function timestampedCsvName(base: string, suffix: string, now = new Date()): string {
  const stamp = `${localDay(now)}_${clockTime(now)}`.replace(/[-:]/g, '');
  return `${base}_${suffix}_${stamp}.csv`;
}
