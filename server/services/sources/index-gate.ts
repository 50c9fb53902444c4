import { isKeyAtOrUnder } from '../../../common/paths';
import { pathKey } from '../../lib/path-key';

/**
 * Which folders and files must not reach the index yet, or not at all. Nothing here outlives the process: at the
 * next start what lies on disk counts as known.
 */

/** While a move or rename works on them. */
const held = new Set<string>();
/** Left on disk by a move that failed, while the stored rows still name the place it came from. */
const retracted = new Set<string>();

export function holdKey(key: string): void {
  held.add(key);
}

/** False when the key was not held (any more). */
export function releaseKey(key: string): boolean {
  return held.delete(key);
}

/** Takes the place of a hold, so that the release that follows changes nothing. */
export function retractKey(key: string): void {
  held.delete(key);
  retracted.add(key);
}

/** Also true for what lies below a held folder. */
export function isHeld(path: string): boolean {
  return coversPath(held, path);
}

export function isRetracted(path: string): boolean {
  return coversPath(retracted, path);
}

export function clearRetracted(isOver: (key: string) => boolean): void {
  for (const key of retracted) if (isOver(key)) retracted.delete(key);
}

export function clearFolderIndexGate(): void {
  held.clear();
  retracted.clear();
}

function coversPath(keys: ReadonlySet<string>, path: string): boolean {
  if (keys.size === 0) return false;
  const key = pathKey(path);
  return [...keys].some((ancestor) => isKeyAtOrUnder(key, ancestor));
}
