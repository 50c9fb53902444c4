/* Between the FTP root and Unfinished a file is in neither for minutes. Sent again then, it would become two items. */
import { resolve } from 'node:path';
import {
  forgetTransit,
  isOverdue,
  noteTransit,
  type Transit,
  transitFinder,
  transitsTo,
} from '../core/same-name/in-transit';

/** About three times what the slowest file takes under load. */
export const DEPOSITPHOTOS_ARRIVAL_TIMEOUT_MS = 20 * 60_000;

const AGENCY = 'depositphotos';

/** Before its first byte, since the program may end right after the last, and again when it is through. */
export function noteLeaving(folder: string, name: string): void {
  const dueAt = Date.now() + DEPOSITPHOTOS_ARRIVAL_TIMEOUT_MS;
  noteTransit(AGENCY, name, { name, absPath: resolve(folder, name), dueAt });
}

/** They have arrived, or never will. */
export function forgetLeaving(names: readonly string[]): void {
  for (const name of names) forgetTransit(AGENCY, name);
}

/** By the names that the folder's files have now. */
export function transitsFrom(folder: string): (name: string) => Transit | undefined {
  const find = transitFinder(transitsTo(AGENCY));
  return (name) => find(resolve(folder, name));
}

export function isOnItsWay(transit: Transit | undefined): boolean {
  return transit !== undefined && !isOverdue(transit);
}
