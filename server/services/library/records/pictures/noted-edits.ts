import { numberNow } from '../../../metadata/metadata-upsert';
import { prepared } from '../../../storage/database';
import { findMissing, type KnownPlace, type Place, placesOf } from './picture-places';

/** Where another picture lies, which no record knows, while the photo's own came nowhere. */
export function findEdited(places: readonly Place[]): ReadonlySet<KnownPlace> {
  const isUnknown = ({ picture, isGone }: Place) => !isGone && placesOf(picture!).length === 0;
  return new Set(findMissing(places).filter(isUnknown));
}

/**
 * By the pictures that the records of edited photos had before. Such a photo may also have left for a folder of which nobody
 * has heard yet, or where nobody has looked. Once it is found there, its record gets that picture back, and follows.
 */
const edits = new Map<string, { number: number; picture: string }[]>();

export function rememberEdit({ known, picture }: KnownPlace): void {
  const alike = edits.get(known.picture!) ?? [];
  alike.push({ number: known.number, picture: picture! });
  edits.set(known.picture!, alike);
}

/** Gives the places of these records. What was read there since is of the other picture, so the photo counts as unread. */
export function takeBackEdits(before: string): string[] {
  const takeBack = prepared<{ path: string }>(
    `UPDATE image_metadata SET picture = ?, file_mtime = min(file_mtime, 0) WHERE rowid = ? AND picture = ?
     RETURNING file_path AS path`,
  );
  const found = edits.get(before) ?? [];
  edits.delete(before);
  return found.flatMap(({ number, picture }) => takeBack.get(before, numberNow(number), picture)?.path ?? []);
}

/** To be called when all that came has been looked at: what has come nowhere by then was edited. */
export function forgetEdits(): void {
  edits.clear();
}
