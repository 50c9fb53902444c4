import { resolve } from 'node:path';
import type { OutsideFolder } from '../../../common/agencies/csv-export';
import { isAtOrBelow } from '../../lib/path-key';

/** Sorts a selection into the full paths that lie in the folder, at any depth, and the entries that do not. */
export function selectInFolder(
  folder: string,
  files: readonly string[],
): { accepted: string[]; skipped: OutsideFolder[] } {
  const accepted: string[] = [];
  const skipped: OutsideFolder[] = [];
  for (const path of files) {
    if (isAtOrBelow(path, folder)) accepted.push(resolve(path));
    else skipped.push({ path, reason: 'outside folder' });
  }
  return { accepted, skipped };
}
