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

/** A post that failed may have made an item all the same. This is how long that may take to show. */
export const SETTLE_MINUTES = 3;
export const DEPOSITPHOTOS_FALLBACK_SETTLE_MS = SETTLE_MINUTES * 60_000;

const AGENCY = 'depositphotos';

/** Before its first byte, since the program may end right after the last, and again when it is through. */
export function noteLeaving(folder: string, name: string, dueInMs = DEPOSITPHOTOS_ARRIVAL_TIMEOUT_MS): void {
  const dueAt = Date.now() + dueInMs;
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

/** The names under which a file of any folder is still due. */
export function namesOnTheirWay(): Set<string> {
  return new Set([...transitsTo(AGENCY).values()].filter(isOnItsWay).map(({ name }) => name));
}

export function isOnItsWay(transit: Transit | undefined): boolean {
  return transit !== undefined && !isOverdue(transit);
}
