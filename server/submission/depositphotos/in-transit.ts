/* Between the FTP root and Unfinished a file is in neither for minutes. Sent again then, it would become two items. */
import { resolve } from 'node:path';
import { placeNow } from '../../services/storage/moved-files';
import { forgetTransit, noteTransit, transitFinder, transitsTo } from '../core/same-name/in-transit';

/** About three times what the slowest file takes under load. */
export const DEPOSITPHOTOS_ARRIVAL_TIMEOUT_MS = 20 * 60_000;

/** A post that failed may have made an item all the same. This is how long that may take to show. */
export const SETTLE_MINUTES = 3;
export const DEPOSITPHOTOS_FALLBACK_SETTLE_MS = SETTLE_MINUTES * 60_000;

const AGENCY = 'depositphotos';

/** Before its first byte, since the program may end right after the last, and again when it is through or broke off. */
export function noteLeaving(folder: string, name: string, isThrough = false): void {
  const now = Date.now();
  const dueAt = now + DEPOSITPHOTOS_ARRIVAL_TIMEOUT_MS;
  const leftAt = isThrough ? now : undefined;
  noteTransit(AGENCY, name, { name, absPath: resolve(folder, name), leftAt, dueAt });
}

export function noteFailedPost(folder: string, name: string): void {
  const dueAt = Date.now() + DEPOSITPHOTOS_FALLBACK_SETTLE_MS;
  // The run says so itself.
  const isTold = true;
  noteTransit(AGENCY, name, { name, absPath: resolve(folder, name), dueAt, isDoubtful: true, isTold });
}

/** They have arrived, or never will. */
export function forgetLeaving(names: readonly string[]): void {
  for (const name of names) forgetTransit(AGENCY, name);
}

/** Apply CSV may find the item of another folder's file, which would go a second time without its note. */
export function forgetArrived(folder: string, names: readonly string[]): void {
  const transitOf = transitFinder(transitsTo(AGENCY));
  const isOwn = (name: string) => transitOf(placeNow(AGENCY, resolve(folder, name)))?.name === name;
  forgetLeaving(names.filter(isOwn));
}
