import { groupBy } from '../../../../../common/group-by';
import { inParallel } from '../../../../lib/turns/in-parallel';
import { probeVideoInfo } from '../../../media/video-probe';
import { parseMetadataFromFile } from '../../../metadata/embedded/embedded-import';
import { isOfNextBatch, lookBefore } from '../../../metadata/embedded/next-batch';
import { getEditableMetadata } from '../../../metadata/metadata-index';
import { isVideoFile } from '../../../sources/scanner';
import {
  clipFactsOf,
  hasOtherTitle,
  isOtherClip,
  isOtherPhoto,
  photoTimeOf,
} from '../../../status-controller/replaced-files';
import { findGone } from '../gone-files';
import { isNamedLike, mayReceive } from '../moved-outside';
import { hasArrived, isItself, type KnownPlace, type Place, placesOf, READS_AT_ONCE } from './picture-places';

/** Where a new version of the photo lies. Its earlier picture, if that is still there, is a copy. */
export async function findVersions(
  lost: readonly KnownPlace[],
  places: readonly Place[],
): Promise<ReadonlySet<Place>> {
  const versions = new Set<Place>();
  const arrived = new Map(groupBy(places.filter(hasArrived), ({ picture }) => picture!));
  // Clips are probed by another program, which takes a while.
  await inParallel(lost, READS_AT_ONCE, async (place) => {
    if (!(await hasLeft(place, arrived.get(place.known.picture!) ?? []))) versions.add(place);
  });
  return versions;
}

/**
 * Whether another photo lies there now, and no new version of this one. `found` are the files with its earlier picture, once
 * all have been looked at.
 */
export async function hasLeft(place: KnownPlace, found?: readonly Place[]): Promise<boolean> {
  const { path, known, picture, isGone } = place;
  const isClip = isVideoFile(path);
  // Editing programs cut clips and date them anew, and the page asks about these, too. The earlier one has to be elsewhere.
  if (isGone || (known.mayBeNew && !(isClip && found?.length === 0))) return true;
  // Another look may have noted it here meanwhile.
  const others = placesOf(picture!).filter((other) => other !== known.path);
  if (others.some((other) => !isNamedLike(path, other) || !mayReceive(other))) return true;
  if (isClip) {
    // Probing hundreds would take longer than looking for it.
    if (!found) return true;
    const itself = found.find((file) => isItself(place, file));
    if (!itself) return false;
    const [before, now] = await Promise.all([
      clipFactsOf(path, itself) ?? probeVideoInfo(itself.path),
      probeVideoInfo(path),
    ]);
    if (before.duration) return isOtherClip(before, now);
    // It may have moved on meanwhile. One that is there but cannot be probed tells nothing.
    return (await findGone([itself.path])).gone.length > 0;
  }
  const before = getEditableMetadata(path);
  const now = others[0]
    ? getEditableMetadata(others[0])
    : await parseMetadataFromFile(path).catch(() => undefined);
  if (!before || !now) return false;
  // What was elsewhere may be the next of a burst.
  if (isOtherPhoto(before, now) || (others.length > 0 && hasOtherTitle(before, now))) return true;
  // To make the thumbnails of hundreds would take longer than looking for it.
  if (!found) return (await lookBefore(path, before, now)) !== undefined;
  // A cropped photo looks quite different, too, and many keep a copy of it first. Generated pictures have no time, and are
  // often moved to another drive, where they are as young as copies.
  const moved = photoTimeOf(before.dateCreated) ? found.filter((file) => isItself(place, file)) : found;
  return moved.length > 0 && isOfNextBatch(path, before, now);
}
