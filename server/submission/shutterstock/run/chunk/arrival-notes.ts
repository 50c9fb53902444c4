/* What was last learned of the latest upload of a name. It decides what the name's absence from the portal means. */

import { basename } from 'node:path';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { recordLeaving } from '../../../core/same-name/portal-session-memory';
import type { NameKeyOf } from '../../../core/same-name/same-name-guard';
import type { MediaType } from '../../portal/media';

export const SHUTTER_AGENCY = 'shutterstock';

/** How long a file of a batch that lost its login may still land. */
const SHUTTER_STRANDED_RELEASE_MIN_AGE_MS = 120_000;

interface ArrivalNote {
  kind: 'seen' | 'stranded';
  at: number;
}

const notes = new Map<string, ArrivalNote>();

/** The portal keeps photos and videos apart, so one of each may share a name. */
export function shutterKeyOf(mediaType: MediaType): NameKeyOf {
  return (name) => `${mediaType}:${shutterstockNameKey(name)}`;
}

/** Before the first byte of a file and after its last. */
export function recordUploading(mediaType: MediaType, absPath: string): void {
  const keyOf = shutterKeyOf(mediaType);
  recordLeaving(SHUTTER_AGENCY, absPath, keyOf);
  notes.delete(keyOf(basename(absPath)));
}

export function noteSeen(mediaType: MediaType, names: readonly string[]): void {
  for (const name of names) notes.set(shutterKeyOf(mediaType)(name), { kind: 'seen', at: Date.now() });
}

export function noteStranded(mediaType: MediaType, names: readonly string[]): void {
  for (const name of names) notes.set(shutterKeyOf(mediaType)(name), { kind: 'stranded', at: Date.now() });
}

/** Never without a note: absent is just what a file looks like that is still arriving. */
export function releasableOnAbsence(key: string): boolean {
  const note = notes.get(key);
  if (!note) return false;
  return note.kind === 'seen' || Date.now() - note.at >= SHUTTER_STRANDED_RELEASE_MIN_AGE_MS;
}
