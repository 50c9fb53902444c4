import type { Stats } from 'node:fs';
import { isKeyAtOrUnder } from '../../../../common/paths';
import { pathKey } from '../../../lib/path-key';
import { numbersAt } from '../../metadata/metadata-index';

/*
 * Many programs write into a photo and then move or rename it, or the other way round. The index reads it only once the
 * disk is quiet. Until then this tells how it looked when it left its old place, and when it came to the new one.
 */

type Look = Pick<Stats, 'size' | 'mtimeMs'>;

/** By number: how files were last that the index knows. */
const last = new Map<number, Look>();
/** By path key: how files came, or were after their first change. */
const first = new Map<string, Look>();

export const lastLook = (number: number): Look | undefined => last.get(number);
export const firstLook = (path: string): Look | undefined => first.get(pathKey(path));

export function noteLook(path: string, { size, mtimeMs }: Look): void {
  const look = { size, mtimeMs };
  const [number] = numbersAt([path]);
  if (number) last.set(number, look);
  if (!firstLook(path)) first.set(pathKey(path), look);
}

/** Another file may come to that place. */
export function noteLeft(path: string, isPerhapsFolder: boolean): void {
  const gone = pathKey(path);
  first.delete(gone);
  if (isPerhapsFolder) for (const key of first.keys()) if (isKeyAtOrUnder(key, gone)) first.delete(key);
}

/** Once the index is in step. */
export function forgetLooks(): void {
  last.clear();
  first.clear();
}
