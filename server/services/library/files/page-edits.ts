import { dirname } from 'node:path';
import type {
  EditedRecord,
  EffectiveMetadata,
  MetadataEdit,
  PatchedFile,
  PhotoTraits,
} from '../../../../common/library/records';
import { withFileLock } from '../../../lib/turns/file-lock';
import { sleep } from '../../../lib/waits';
import { PhotoGoneError, patchMetadata, saveMetadataEdit } from '../../metadata/metadata-edits';
import { isDriveAway } from '../../sources/absent-drives';
import { isHeld } from '../../sources/index-gate';
import { checkSourceFor } from '../../sources/source-probe';
import { moveMark, placeSince } from '../../storage/moved-files';
import { pathExists } from './file-transfer';

/**
 * Saves what pages edit. A page knows a photo by the path that it had when its record was read. Since then the photo may
 * have moved, and another one may have come to that path, to which the edit must never go.
 */

interface PageEdit {
  edit: MetadataEdit;
  isWhole: boolean;
  record: EditedRecord;
}

/** Names the place when it is another one by now. */
type SavedRecord = EffectiveMetadata & { movedTo?: string };

/** Fails with a `PhotoGoneError` only when no later try could find the photo. */
export async function savePageEdit(path: string, pageEdit: PageEdit): Promise<SavedRecord> {
  const { edit, isWhole, record } = pageEdit;
  const place = currentPlace(path, record);
  if (place === null) throw new PhotoGoneError(path);
  try {
    const traits = isTraced(path, record) ? undefined : record.traits;
    const saved = await saveMetadataEdit(place, edit, { isWhole, traits });
    // For the page it is still the photo that it has read, under the path that it had then.
    return place === path ? saved : { ...saved, readAt: record.readAt, movedTo: place };
  } catch (error) {
    // A file that is just moving holds this lock until its new place is known.
    await withFileLock(place, async () => {});
    if (currentPlace(path, record) !== place) return savePageEdit(path, pageEdit);
    throw (await isGone(place)) ? new PhotoGoneError(place) : error;
  }
}

/** The moves since the photos were read are not known any more. Their traits tell whether they are still there. */
export class TraitsNeededError extends Error {
  constructor() {
    super('Files may have moved since they were read');
    this.name = 'TraitsNeededError';
  }
}

/**
 * Changes all files or none. The answer names them as the page does. The traits of thousands are only asked for when
 * nothing else tells the photos.
 */
export async function patchPageFiles(
  paths: readonly string[],
  patch: MetadataEdit,
  record: EditedRecord,
  traits?: readonly PhotoTraits[],
): Promise<PatchedFile[]> {
  const isKnown = record.readAt === undefined || isTraced(paths[0]!, record);
  if (!isKnown && traits?.length !== paths.length) throw new TraitsNeededError();
  const places = paths.map((path) => {
    const place = currentPlace(path, record);
    if (place === null) throw new PhotoGoneError(path);
    return place;
  });
  const begun = moveMark(places[0]!);
  try {
    const results = await patchMetadata(places, patch, isKnown ? undefined : traits);
    return results.map(({ path: place, metadata }, at) => {
      const path = paths[at]!;
      return place === path ? { path, metadata } : { path, metadata, movedTo: place };
    });
  } catch (error) {
    // As above, for those of them that are just moving.
    await Promise.all(places.map((place) => withFileLock(place, async () => {})));
    if (places.every((place) => placeSince(begun, place) === place)) throw error;
    return patchPageFiles(paths, patch, { readAt: record.readAt ?? begun }, traits);
  }
}

/** Null when the photo was deleted. */
export function currentPlace(path: string, { readAt }: EditedRecord): string | null {
  const place = readAt === undefined ? path : placeSince(readAt, path);
  return place === undefined ? path : place;
}

function isTraced(path: string, { readAt }: EditedRecord): boolean {
  return readAt !== undefined && placeSince(readAt, path) !== undefined;
}

/** Other programs save by putting a new file in the place of the old one, which is away for a moment. */
const SECOND_LOOK_MS = 1000;

async function isGone(path: string): Promise<boolean> {
  if (isHeld(path) || (await pathExists(path))) return false;
  // Outside every workspace nobody knows whether its drive is there.
  if ((await checkSourceFor(path, { fresh: true }))?.state !== 'ok') return false;
  if (await isDriveAway(dirname(path))) return false;
  await sleep(SECOND_LOOK_MS);
  return !(await pathExists(path));
}
