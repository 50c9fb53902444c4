import type { EffectiveMetadata, MetadataEdit, PatchedFile } from '../../../../common/library/records';
import { withFileLock } from '../../../lib/turns/file-lock';
import { sleep } from '../../../lib/waits';
import { PhotoGoneError, patchMetadata, saveMetadataEdit } from '../../metadata/metadata-edits';
import { findPlaces } from '../../metadata/metadata-index';
import { isHeld } from '../../sources/index-gate';
import { findSourceRoot } from '../../sources/workspaces';
import { rowForm, storedForm } from '../../storage/stored-paths';
import { findGone } from '../records/gone-files';
import { followAtOnce, followForPress } from '../watch/file-changes';
import { pathExists } from './file-transfer';

/*
 * Saves what pages edit. A page knows a photo by the path that it had when its record was read. Since then the photo may
 * have moved, and another one may have come to that path, to which the edit must never go. So the photo's number tells
 * where it is; only without one, the path counts.
 */

export interface PagePhoto {
  path: string;
  number?: number;
}

interface PageEdit {
  edit: MetadataEdit;
  isWhole: boolean;
}

/** Names the place when it is another one by now. */
type SavedRecord = EffectiveMetadata & { movedTo?: string };

/** Fails with a `PhotoGoneError` only when no later try could find the photo. */
export async function savePageEdit(photo: PagePhoto, pageEdit: PageEdit): Promise<SavedRecord> {
  const { path, number } = photo;
  await followForPress([path]);
  const [place] = await placesOf([photo]);
  if (place === undefined) throw new PhotoGoneError(path);
  try {
    const saved = await saveMetadataEdit(place, pageEdit.edit, { isWhole: pageEdit.isWhole, number });
    return place === path ? saved : { ...saved, movedTo: place };
  } catch (error) {
    // A file that is just moving holds this lock until its new place is known.
    await withFileLock(place, async () => {});
    const hasMoved = async () => (await placesOf([photo]))[0] !== place;
    const isLost = !(await hasMoved()) && (await isGone(place));
    if (await hasMoved()) return savePageEdit(photo, pageEdit);
    throw isLost ? new PhotoGoneError(place) : error;
  }
}

/** Changes all files or none. The answer names them as the page does. */
export async function patchPageFiles(
  photos: readonly PagePhoto[],
  patch: MetadataEdit,
): Promise<PatchedFile[]> {
  await followForPress(photos.map(({ path }) => path));
  const places = await placesOf(photos);
  const gone = places.indexOf(undefined);
  if (gone >= 0) throw new PhotoGoneError(photos[gone]!.path);
  const found = places as string[];
  try {
    const results = await patchMetadata(
      found,
      patch,
      photos.map(({ number }) => number),
    );
    return results.map(({ path: place, metadata }, at) => {
      const { path } = photos[at]!;
      return place === path ? { path, metadata } : { path, metadata, movedTo: place };
    });
  } catch (error) {
    // As above, for those of them that are just moving.
    await Promise.all(found.map((place) => withFileLock(place, async () => {})));
    if ((await placesOf(photos)).every((place, at) => place === places[at])) throw error;
    return patchPageFiles(photos, patch);
  }
}

/** Where the photos are by now. Undefined for one that the index does not know any more. */
export async function placesOf(photos: readonly PagePhoto[]): Promise<(string | undefined)[]> {
  const placeOf = findPlaces(photos.flatMap(({ number }) => number ?? []));
  return Promise.all(
    photos.map(async ({ path, number }) => {
      if (number === undefined) return path;
      const place = placeOf(number);
      if (place === undefined || rowForm(place) !== rowForm(storedForm(path))) return place;
      // To the index they are the same. The disk may know only one of them.
      return place === storedForm(path) || (await pathExists(path)) ? path : place;
    }),
  );
}

/**
 * Other programs save by putting a new file in the place of the old one, which is away for a moment. And the watcher
 * hears a little later of where they have moved a file.
 */
const SECOND_LOOK_MS = 2000;

async function isGone(path: string): Promise<boolean> {
  // Outside every workspace nobody knows whether its drive is there.
  if (findSourceRoot(path) === undefined) return false;
  const look = async () => !isHeld(path) && (await findGone([path])).gone.length > 0;
  if (!(await look())) return false;
  await sleep(SECOND_LOOK_MS);
  if (!(await look())) return false;
  await followAtOnce([path], [path]);
  return true;
}
