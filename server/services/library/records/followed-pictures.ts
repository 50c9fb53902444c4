import { stat } from 'node:fs/promises';
import { groupBy } from '../../../../common/group-by';
import { errorText } from '../../../lib/error-text';
import { debugLog } from '../../../lib/logger/debug-log';
import { inParallel } from '../../../lib/turns/in-parallel';
import { inTurns } from '../../../lib/turns/in-turns';
import { within } from '../../../lib/waits';
import type { FileState } from '../../media/replace-original';
import { probeVideoInfo } from '../../media/video-probe';
import { filesWithout, markOf } from '../../metadata/dates/stored-date-tags';
import { parseMetadataFromFile } from '../../metadata/embedded/embedded-import';
import { notePictures, readPictureMark, writtenPicture } from '../../metadata/embedded/picture-mark';
import { getEditableMetadata, knownAmong } from '../../metadata/metadata-index';
import { numberNow } from '../../metadata/metadata-upsert';
import { createDriveSlots } from '../../sources/drive-slots';
import { isHeld, isRetracted } from '../../sources/index-gate';
import { isVideoFile } from '../../sources/scanner';
import { isOtherClip, photoTimeOf } from '../../status-controller/replaced-files';
import { getDb, prepared } from '../../storage/database';
import { placeOfDeleted } from '../../storage/moved-files';
import { rowForm, storedForm } from '../../storage/stored-paths';
import { keepDeleted } from './deleted-outside';
import { findGone } from './gone-files';
import {
  folderOf,
  followEach,
  followFile,
  isNamedLike,
  mayReceive,
  type Namesake,
  statEach,
  wayKey,
} from './moved-outside';
import { deleteFileRecordsFromDb } from './rekey-file';
import { forgetInJobs } from './rekey-jobs';

/*
 * Other programs number a series anew, let two photos swap their names, and write into photos while they rename them. So
 * what is stored about a photo follows its picture. What has no mark yet, or is only in a cloud, is left to
 * `moved-outside.ts`, which goes by names, sizes and times. Edits and exports take the places of their photos, too: from
 * there the record does not leave.
 */

interface Known {
  path: string;
  number: number;
  picture: string | null;
  mayBeNew: number;
  /** Size and time of the file that was read. */
  state: string | null;
  isOld: number;
  /** When the index has met it, in whole seconds. */
  metAt: number;
}

/** What lies at a path, and what the index has there. */
interface Place extends Partial<FileState> {
  path: string;
  birthtimeMs?: number;
  /** Nothing when nobody can tell. */
  picture?: string;
  isGone?: boolean;
  known?: Known;
}

type KnownPlace = Place & { known: Known };

const stateOf = ({ size = 0, mtimeMs = 0 }: Place) => markOf({ size, mtimeMs });

/** Few, for somebody may press a button meanwhile. */
const READS_AT_ONCE = 16;
const slots = createDriveSlots(8);

/**
 * Lets the records follow whose pictures lie at these paths by now. `others` have come or changed, too: they are looked at
 * when one of these photos is missing, or has taken the place of another, but no longer than `longestSearchMs`. Gives those
 * whose pictures are not noted yet: they have no record.
 */
export async function followPictures(
  paths: readonly string[],
  others: Iterable<string> = [],
  longestSearchMs = Infinity,
): Promise<readonly Place[]> {
  const places = await lookAround(paths, others, longestSearchMs);
  const edited = findEdited(places);
  const versions = await findVersions(
    places.filter(isLost).filter((place) => !edited.has(place)),
    places,
  );
  // Another look may have taken them for edited meanwhile.
  for (const { picture } of places.filter(hasArrived)) takeBackEdits(picture!);
  // From here nothing waits until the replaced ones are forgotten, or another look would go by them.
  const { moves, replaced } = choosePlaces(places, versions);
  forgetReplaced(replaced);
  await forgetInJobs(replaced.map(({ path }) => path));
  await followEach(inOrder(moves), ({ known, from, to }) => {
    // Its own record could not leave, or another look has let one come.
    const there = knownAt(to)?.picture;
    if (there && there !== known.picture) return undefined;
    const followed = followFile({ path: from, number: known.number }, to);
    if (followed) prepared(READ_AGAIN).run(storedForm(to));
    return followed;
  });
  notePictures(places);
  for (const place of findMissing(places)) if (!place.isGone) rememberEdit(place);
  return places.filter(({ path, picture }) => picture && knownAt(path)?.picture !== picture);
}

/** Another photo may have been read in its place. Its own time tells whether the page goes on asking. */
const READ_AGAIN = `UPDATE image_metadata SET file_mtime = min(file_mtime, 0) WHERE file_path = ? AND may_be_new = 1`;

/**
 * The same for all below the folder that have no mark yet: those of earlier versions, and what came while the program was
 * closed. Nobody waits for it. Never fails.
 */
export async function followPicturesBelow(folder: string, isCalledOff: () => boolean): Promise<void> {
  for await (const unmarked of filesWithout('picture', folder, isCalledOff)) {
    for await (const paths of inTurns(unmarked, READS_AT_ONCE)) {
      if (isCalledOff()) return;
      await followPictures(paths).catch((error) =>
        debugLog('FolderWatcher', `could not note the pictures of ${folder}: ${errorText(error)}`),
      );
    }
  }
}

/** A picture that its place's own record does not know. */
const hasArrived = ({ picture, known }: Place) => picture !== undefined && picture !== known?.picture;

const isLost = (place: Place): place is KnownPlace =>
  Boolean(place.known?.picture) && (place.isGone === true || hasArrived(place));

/** Those whose pictures are not among the arrived ones. */
function findMissing(places: Iterable<Place>): KnownPlace[] {
  const all = [...places];
  const arrived = new Set(all.filter(hasArrived).map(({ picture }) => picture));
  return all.filter(isLost).filter(({ known }) => !arrived.has(known.picture!));
}

/** With the places from which these pictures have come, and so on. */
async function lookAround(
  paths: readonly string[],
  others: Iterable<string>,
  longestSearchMs: number,
): Promise<Place[]> {
  const places = new Map<string, Place>();
  let isOver = false;
  const keyOf = (path: string) => rowForm(storedForm(path));
  const lookAtNew = async (asked: Iterable<string>) => {
    let next = [...asked];
    while (next.length > 0) {
      const unseen = new Map(next.map((path) => [keyOf(path), path]));
      for (const key of places.keys()) unseen.delete(key);
      const open = [...unseen.values()].filter((path) => !isHeld(path) && !isRetracted(path));
      const found = await lookAt(open, () => isOver);
      if (isOver) return;
      for (const place of found) places.set(keyOf(place.path), place);
      const arrived = found.filter(hasArrived).map(({ picture }) => picture!);
      for (const picture of arrived) {
        for (const path of takeBackEdits(picture)) {
          const known = places.get(keyOf(path))?.known;
          if (known) known.picture = picture;
        }
      }
      next = arrived.flatMap(placesOf);
    }
  };
  await lookAtNew(paths);
  const wanted = new Set(places.values());
  const search = async () => {
    const rest = [...others];
    await lookAtNew(knownAmong(rest));
    const strangers = rest.filter((path) => !places.has(keyOf(path)));
    // Thousands may just be coming, and whoever has opened an edited photo need not wait for them. Another one is looked
    // for only if it has to make room.
    for (const place of strangers.length > 0 ? findMissing(places.values()) : []) {
      const isConcerned = wanted.has(place) || placesOf(place.picture!).length > 0;
      if (isConcerned && (await hasLeft(place))) return lookAtNew(strangers);
    }
  };
  if (findMissing(wanted).length > 0) await within(longestSearchMs, search());
  isOver = true;
  return [...places.values()];
}

/** Of more, as of thousands of placeholders, nobody could tell which is which, and each would be read for each. */
const MOST_ALIKE = 20;

function placesOf(picture: string): string[] {
  const sql = `SELECT file_path AS path FROM image_metadata WHERE picture = ? LIMIT ${MOST_ALIKE}`;
  return prepared<{ path: string }>(sql)
    .all(picture)
    .map(({ path }) => path);
}

async function lookAt(paths: readonly string[], isOver: () => boolean): Promise<Place[]> {
  const found: Place[] = [];
  const files = new Map((await statEach(paths)).map((file) => [file.path, file]));
  const gone = new Set((await findGone(paths.filter((path) => !files.has(path)))).gone);
  for await (const portion of inTurns(paths, READS_AT_ONCE)) {
    if (isOver()) break;
    const looks = portion.map(async (path): Promise<Place> => {
      const known = knownAt(path);
      const file = files.get(path);
      if (!file) return { path, known, isGone: gone.has(path) };
      const seen = await lookAtPicture(file);
      // Only its mark was missing: it has not just come, and nothing that is lost belongs to it.
      if (known?.picture === null && known.isOld && known.state === stateOf(seen))
        known.picture = seen.picture ?? null;
      return { ...seen, known };
    });
    found.push(...(await Promise.all(looks)));
  }
  return found;
}

async function lookAtPicture(file: Namesake, isSecondLook = false): Promise<Place> {
  const { path } = file;
  const picture = writtenPicture(path, file) ?? (await slots.run(path, () => readPictureMark(path, file)));
  if (picture || isSecondLook) return { ...file, picture };
  // Texts have been written into it since: of hundreds, many get theirs during a look. Passed over, it would lose its record.
  const { size, mtimeMs, birthtimeMs } = await slots.run(path, () => stat(path).catch(() => file));
  const now = { path, size, mtimeMs, birthtimeMs };
  return markOf(now) === markOf(file) ? file : lookAtPicture(now, true);
}

function knownAt(path: string): Known | undefined {
  const sql = `SELECT file_path AS path, rowid AS number, picture, may_be_new AS mayBeNew,
      date_tags_of AS state, cached_at < datetime('now', '-10 minutes') AS isOld,
      unixepoch(cached_at) AS metAt
    FROM image_metadata WHERE file_path = ?`;
  return prepared<Known>(sql).get(storedForm(path));
}

/** Where another picture lies, which no record knows, while the photo's own came nowhere. */
function findEdited(places: readonly Place[]): ReadonlySet<KnownPlace> {
  const isUnknown = ({ picture, isGone }: Place) => !isGone && placesOf(picture!).length === 0;
  return new Set(findMissing(places).filter(isUnknown));
}

/**
 * By the pictures that the records of edited photos had before. Such a photo may also have left for a folder of which nobody
 * has heard yet, or where nobody has looked. Once it is found there, its record gets that picture back, and follows.
 */
const edits = new Map<string, { number: number; picture: string }[]>();

function rememberEdit({ known, picture }: KnownPlace): void {
  const alike = edits.get(known.picture!) ?? [];
  alike.push({ number: known.number, picture: picture! });
  edits.set(known.picture!, alike);
}

/** Gives the places of these records. */
function takeBackEdits(before: string): string[] {
  const takeBack = prepared<{ path: string }>(
    'UPDATE image_metadata SET picture = ? WHERE rowid = ? AND picture = ? RETURNING file_path AS path',
  );
  const found = edits.get(before) ?? [];
  edits.delete(before);
  return found.flatMap(({ number, picture }) => takeBack.get(before, numberNow(number), picture)?.path ?? []);
}

/** To be called when all that came has been looked at: what has come nowhere by then was edited. */
export function forgetEdits(): void {
  edits.clear();
}

/** Where a new version of the photo lies. Its earlier picture, if that is still there, is a copy. */
async function findVersions(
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

interface Move {
  known: Known;
  from: string;
  to: string;
}

/** Where the lost records go, and those that have to make room although their pictures came nowhere. */
function choosePlaces(places: readonly Place[], versions: ReadonlySet<Place>) {
  // Another look may have been faster.
  const isStillLost = ({ path, known }: KnownPlace) => knownAt(path)?.picture === known.picture;
  const lost = places.filter(isLost).filter(isStillLost);
  const arrived = new Map(groupBy(places.filter(hasArrived), ({ picture }) => picture!));

  // A record leaves a new version only for the place of another photo, with which it may have swapped names.
  const placesFor = (record: KnownPlace) => {
    const alike = arrived.get(record.known.picture!) ?? [];
    return versions.has(record) ? alike.filter(isLost) : alike;
  };
  const stays = new Set<Place>(
    lost.filter((record) => versions.has(record) && placesFor(record).length === 0),
  );
  const chosen = new Map<KnownPlace, Place>();
  const taken = new Set(stays);
  const leaving = lost.filter((record) => !stays.has(record));
  for (const [picture, records] of groupBy(leaving, ({ known }) => known.picture!)) {
    // Of so many, their names, sizes and times tell more.
    if (records.length * (arrived.get(picture)?.length ?? 0) > MOST_ALIKE ** 2) continue;
    const pairs = records.flatMap((record) => placesFor(record).map((file): Pair => ({ record, file })));
    for (const { record, file } of pairs.sort(byNearness).reverse()) {
      if (chosen.has(record) || taken.has(file)) continue;
      chosen.set(record, file);
      taken.add(file);
    }
  }
  // An export that was moved over its photo has the record of that one.
  const isPartOfAnother = ({ isGone, known }: KnownPlace) =>
    isGone && arrived.get(known.picture!)?.some((file) => stays.has(file));
  return {
    moves: Array.from(chosen, ([{ known }, { path }]): Move => ({ known, from: known.path, to: path })),
    replaced: leaving.filter(
      (record) => !chosen.has(record) && (taken.has(record) || isPartOfAnother(record)),
    ),
  };
}

interface Pair {
  record: KnownPlace;
  file: Place;
}

/** The nearest is last. Each line counts only where those before are equal. Of equal pairs the last has come last. */
function byNearness(one: Pair, other: Pair): number {
  for (const nearnessOf of NEARNESS) {
    const difference = nearnessOf(one) - nearnessOf(other);
    if (difference !== 0) return difference;
  }
  return 0;
}

const NEARNESS: ((pair: Pair) => number)[] = [
  ({ record, file }) => Number(folderOf(record.path) === folderOf(file.path)),
  // Copies may have other texts.
  ({ record, file }) => Number(record.known.state === stateOf(file)),
  ({ record, file }) => countEqualNames(record.path, file.path),
  // It has more to lose.
  ({ record }) => Number(!mayReceive(record.path)),
  // What lies in the place of another photo has moved there, and the others may be copies of it.
  ({ file }) => Number(isLost(file)),
];

/** From the end on: a folder above them may have got another name. */
function countEqualNames(one: string, other: string): number {
  const [names, others] = [one, other].map((path) => wayKey(path).split('/').reverse());
  const differs = names!.findIndex((name, at) => name !== others![at]);
  return differs < 0 ? names!.length : differs;
}

/**
 * Whether another photo lies there now, and no new version of this one. `found` are the files with its earlier picture, once
 * all have been looked at.
 */
async function hasLeft(
  { path, known, picture, isGone }: KnownPlace,
  found?: readonly Place[],
): Promise<boolean> {
  const isClip = isVideoFile(path);
  // Editing programs cut clips and date them anew, and the page asks about these, too. The earlier one has to be elsewhere.
  if (isGone || (known.mayBeNew && !(isClip && found?.length === 0))) return true;
  // Another look may have noted it here meanwhile.
  const others = placesOf(picture!).filter((other) => other !== known.path);
  if (others.some((other) => !isNamedLike(path, other) || !mayReceive(other))) return true;
  if (isClip) {
    // Probing hundreds would take longer than looking for it.
    if (!found) return true;
    // Most copies are younger than what the index has met. On a Mac they are not, and on some drives nobody knows.
    const isElsewhere = found.some(({ birthtimeMs = 0 }) => birthtimeMs < (known.metAt + 1) * 1000);
    if (!isElsewhere) return false;
    // A page may have noted its facts meanwhile.
    return isOtherClip(path, await probeVideoInfo(path)) || knownAt(path)?.mayBeNew === 1;
  }
  const before = getEditableMetadata(path);
  const now = others[0]
    ? getEditableMetadata(others[0])
    : await parseMetadataFromFile(path).catch(() => undefined);
  const [earlier, later] = [before, now].map((photo) => photoTimeOf(photo?.dateCreated));
  if (earlier && later && earlier !== later) return true;
  // Whoever edits a photo may correct its title, too. But what was elsewhere may be the next of a burst.
  if (earlier && later && !others[0]) return false;
  return Boolean(before?.title && now?.title && before.title !== now.title);
}

/** Each comes to a free place. Where they swap their names, one waits aside. */
function inOrder(moves: readonly Move[]): Move[] {
  const leaving = new Map(moves.map((move) => [rowForm(move.from), move]));
  const ordered: Move[] = [];
  for (const first of moves) {
    const chain: Move[] = [];
    for (let next: Move | undefined = first; next && leaving.delete(rowForm(next.from)); ) {
      chain.push(next);
      next = leaving.get(rowForm(next.to));
    }
    const last = chain.at(-1);
    if (last && rowForm(last.to) === rowForm(first.from)) {
      const aside = placeOfDeleted(first.from, first.known.number);
      ordered.push({ ...first, to: aside }, ...chain.slice(1).reverse(), { ...first, from: aside });
    } else ordered.push(...chain.reverse());
  }
  return ordered;
}

function forgetReplaced(replaced: readonly KnownPlace[]): void {
  getDb().transaction(() => {
    for (const { known } of replaced) {
      if (knownAt(known.path)?.number !== known.number) continue;
      keepDeleted(known.path);
      deleteFileRecordsFromDb(known.path);
    }
  })();
}
