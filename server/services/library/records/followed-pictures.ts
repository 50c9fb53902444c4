import { groupBy } from '../../../../common/group-by';
import { errorText } from '../../../lib/error-text';
import { debugLog } from '../../../lib/logger/debug-log';
import { inTurns } from '../../../lib/turns/in-turns';
import type { FileState } from '../../media/replace-original';
import { filesWithout, markOf } from '../../metadata/dates/stored-date-tags';
import { parseMetadataFromFile } from '../../metadata/embedded/embedded-import';
import { notePictures, readPictureMark, writtenPicture } from '../../metadata/embedded/picture-mark';
import { knownAmong } from '../../metadata/metadata-index';
import { createDriveSlots } from '../../sources/drive-slots';
import { isHeld, isRetracted } from '../../sources/index-gate';
import { isVideoFile } from '../../sources/scanner';
import { photoTimeAt, photoTimeOf } from '../../status-controller/replaced-files';
import { getDb, prepared } from '../../storage/database';
import { placeOfDeleted } from '../../storage/moved-files';
import { rowForm, storedForm } from '../../storage/stored-paths';
import { keepDeleted } from './deleted-outside';
import { findGone } from './gone-files';
import { folderOf, followEach, followFile, nameKey, statEach } from './moved-outside';
import { deleteFileRecordsFromDb } from './rekey-file';
import { forgetInJobs } from './rekey-jobs';

/*
 * Other programs number a series anew, let two photos swap their names, and write into photos while they rename them. So
 * what is stored about a photo follows its picture. What has no mark yet, or is only in a cloud, is left to
 * `moved-outside.ts`, which goes by names, sizes and times.
 */

interface Known {
  path: string;
  number: number;
  picture: string | null;
  mayBeNew: number;
  /** Size and time of the file that was read, if that was long ago. */
  oldState: string | null;
}

/** What lies at a path, and what the index has there. */
interface Place extends Partial<FileState> {
  path: string;
  /** Nothing when nobody can tell. */
  picture?: string;
  isGone?: boolean;
  known?: Known;
}

type KnownPlace = Place & { known: Known };

/** Few, for somebody may press a button meanwhile. */
const READS_AT_ONCE = 16;
const slots = createDriveSlots(8);

/**
 * Lets the records follow whose pictures lie at these paths by now. `others` have come or changed, too: they are looked at
 * when one of these photos is missing, or has taken the place of another. Gives what came: some have no record yet.
 */
export async function followPictures(
  paths: readonly string[],
  others: Iterable<string> = [],
): Promise<readonly Place[]> {
  const places = await lookAround(paths, others);
  const arrivals = places.filter(hasArrived);
  const lost = places.filter(isLost);
  const { moves, replaced } = await choosePlaces(lost, arrivals);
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
  return arrivals;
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

/** With the places from which these pictures have come, and so on. */
async function lookAround(paths: readonly string[], others: Iterable<string>): Promise<Place[]> {
  const places = new Map<string, Place>();
  const keyOf = (path: string) => rowForm(storedForm(path));
  const lookAtNew = async (asked: Iterable<string>) => {
    let next = [...asked];
    while (next.length > 0) {
      const unseen = new Map(next.map((path) => [keyOf(path), path]));
      for (const key of places.keys()) unseen.delete(key);
      const found = await lookAt([...unseen.values()].filter((path) => !isHeld(path) && !isRetracted(path)));
      for (const place of found) places.set(keyOf(place.path), place);
      next = found.filter(hasArrived).flatMap(({ picture }) => placesOf(picture!));
    }
  };
  const findMissing = () => {
    const arrived = new Set([...places.values()].filter(hasArrived).map(({ picture }) => picture));
    return [...places.values()].filter(isLost).filter(({ known }) => !arrived.has(known.picture!));
  };
  await lookAtNew(paths);
  if (findMissing().length === 0) return [...places.values()];
  const rest = [...others];
  await lookAtNew(knownAmong(rest));
  // Thousands may just be coming, and whoever has opened an edited photo need not wait for them.
  for (const place of findMissing()) {
    if (!(await hasLeft(place))) continue;
    await lookAtNew(rest);
    break;
  }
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

async function lookAt(paths: readonly string[]): Promise<Place[]> {
  const found: Place[] = [];
  const files = new Map((await statEach(paths)).map((file) => [file.path, file]));
  const gone = new Set((await findGone(paths.filter((path) => !files.has(path)))).gone);
  for await (const portion of inTurns(paths, READS_AT_ONCE)) {
    const looks = portion.map(async (path): Promise<Place> => {
      const known = knownAt(path);
      const file = files.get(path);
      if (!file) return { path, known, isGone: gone.has(path) };
      const picture =
        writtenPicture(path, file) ?? (await slots.run(path, () => readPictureMark(path, file)));
      // Only its mark was missing: it has not just come, and nothing that is lost belongs to it.
      if (known?.picture === null && known.oldState === markOf(file)) known.picture = picture ?? null;
      return { ...file, known, picture };
    });
    found.push(...(await Promise.all(looks)));
  }
  return found;
}

function knownAt(path: string): Known | undefined {
  const sql = `SELECT file_path AS path, rowid AS number, picture, may_be_new AS mayBeNew,
      iif(cached_at < datetime('now', '-10 minutes'), date_tags_of, NULL) AS oldState
    FROM image_metadata WHERE file_path = ?`;
  return prepared<Known>(sql).get(storedForm(path));
}

interface Move {
  known: Known;
  from: string;
  to: string;
}

/** Where the lost records go, and those that have to make room although their pictures came nowhere. */
async function choosePlaces(lost: readonly KnownPlace[], arrivals: readonly Place[]) {
  const lostAt = new Set<Place>(lost);
  // The last counts first: what lies in the place of another photo has moved there, and the others may be copies of it.
  const copiesFirst = arrivals.toSorted((one, other) => Number(lostAt.has(one)) - Number(lostAt.has(other)));
  const arrived = new Map(groupBy(copiesFirst, ({ picture }) => picture!));
  const fitting = new Map<KnownPlace, readonly Place[]>();
  for (const place of lost) {
    const alike = arrived.get(place.known.picture!);
    if (!alike) continue;
    const isFree = await hasLeft(place);
    fitting.set(place, isFree ? alike : alike.filter((other) => lostAt.has(other)));
  }
  const taken = new Set<Place>();
  const chosen = new Map<KnownPlace, Place>();
  for (const isNear of NEAREST_FIRST) {
    for (const [place, others] of fitting) {
      if (chosen.has(place)) continue;
      const found = others.findLast((other) => !taken.has(other) && isNear(place.path, other.path));
      if (!found) continue;
      chosen.set(place, found);
      taken.add(found);
    }
  }
  const moves = [...chosen].map(([{ known }, { path }]): Move => ({ known, from: known.path, to: path }));
  return { moves, replaced: lost.filter((place) => taken.has(place) && !chosen.has(place)) };
}

const isSameFolder = (one: string, other: string) => folderOf(one) === folderOf(other);
const isSameName = (one: string, other: string) => nameKey(one) === nameKey(other);

/** Of several that are alike, none takes a place that is nearer to another. */
const NEAREST_FIRST = [
  (one: string, other: string) => isSameFolder(one, other) && isSameName(one, other),
  isSameFolder,
  isSameName,
  () => true,
];

/** Else it was edited, and its earlier picture is a copy that somebody has kept. */
async function hasLeft(place: KnownPlace): Promise<boolean> {
  return place.isGone === true || placesOf(place.picture!).length > 0 || isOtherShot(place);
}

/** Whether what lies there now was surely taken at another time. */
async function isOtherShot({ path, known }: KnownPlace): Promise<boolean> {
  if (known.mayBeNew) return true;
  const before = photoTimeAt(path);
  if (!before || isVideoFile(path)) return false;
  const now = await parseMetadataFromFile(path).catch(() => undefined);
  const taken = photoTimeOf(now?.dateCreated);
  return taken !== undefined && taken !== before;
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
