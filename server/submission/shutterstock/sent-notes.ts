/*
 * What the portal may hold without our knowing. A file is noted before it leaves, when it has arrived there, and again
 * before Submit is clicked for it; the note goes when all is stored that a later run or check could want to know. Should
 * the program end, the user stop, or the portal fall silent in between, the file has no status: without the note the next
 * run would submit it a second time, or find its own copy in the way.
 */
import { randomUUID } from 'node:crypto';
import { countAsKnown } from '../../services/status-controller/replaced-files';
import { listFileNotes, noteBeforeSubmit, noteOfFiles } from '../../services/storage/file-notes';
import { placeNow } from '../../services/storage/moved-files';
import { forgetUnfinished } from '../../services/storage/unfinished-work';
import { shutterstockNameKey } from '../core/files/collision-guard';
import { type BatchFiles, hasNamesake, isSettled, isUnsent } from './portal/batch-files';
import type { Exclusion } from './portal/batch-result';
import type { MediaType } from './portal/media';

const KIND = 'shutterstock-submit';
const DAY_MS = 24 * 3_600_000;
/** The user may submit copies by hand, and send the files again when he comes back. */
const KEPT_MS = 365 * DAY_MS;
/** Each run and each check asks the portal for the ids that are missing. */
export const ID_AWAITED_MS = 30 * DAY_MS;

/** From when to when a file was sent, in epoch milliseconds by the portal's clock. Tells its card from others. */
export interface Transfer {
  from: number;
  until: number;
}

/**
 * | Set         | The file                                 | The next run                                            |
 * |-------------|------------------------------------------|---------------------------------------------------------|
 * | (none)      | may be there; its card is the user's     | refuses it while the card is there, then stores it if   |
 * |             |                                          | the portal took it, else sends it again                 |
 * | `transfer`  | arrived, and nobody here submitted it    | stores it if the portal took it, else replaces its copy |
 * | `clickedAt` | may have been submitted                  | the same, but for 15 minutes only review frees it       |
 * | `isStored`  | counts as submitted, without a media id  | adds the id when the portal tells it                    |
 * | `forUser`   | waits for its user to complete its card  | refuses it while the card is there, then stores it      |
 */
export interface SentNote {
  absPath: string;
  /** As it was sent. */
  filename: string;
  mediaType: MediaType;
  /** Whatever the portal has taken of it, it took after this instant, by its own clock. */
  since: string;
  /** Only by it is a card removed. Absent with Auto Submit off, and when the portal may have held a namesake. */
  transfer?: Transfer;
  /** By this computer's clock. Absent while nothing can have submitted the file but its user. */
  clickedAt?: number;
  /** By this computer's clock, when its run removed its card. */
  removedAt?: number;
  /** The file is stored as submitted, and only its media id is still to come. */
  isStored?: boolean;
  /** What its user is to do with its card, which is his to complete and submit. Such a note has no `transfer`. */
  forUser?: string;
}

type SentFile = Pick<SentNote, 'absPath' | 'filename'>;

export type ListedNote = SentNote & { id: string };

/** Should the program end in its upload, the user may find the file at the portal and submit it. */
export function noteLeaving(note: SentNote): void {
  noteOfFiles(KIND, note.absPath, note, 'shutterstock');
}

export function noteArrival(note: SentNote): void {
  noteLeaving(note);
  countAsKnown([placeNow('shutterstock', note.absPath)]);
}

export function noteClick(
  { rows, mediaType }: { rows: readonly SentFile[]; mediaType: MediaType },
  names: readonly string[],
  since: string,
  transfers: ReadonlyMap<string, Transfer> = new Map(),
): void {
  const clickedAt = Date.now();
  const clicked = rows.filter(({ filename }) => names.includes(filename));
  const notes = clicked.map(({ absPath, filename }) => {
    const note: SentNote = {
      absPath,
      filename,
      mediaType,
      since,
      transfer: transfers.get(filename),
      clickedAt,
    };
    return { id: absPath, note };
  });
  noteBeforeSubmit(KIND, notes, 'shutterstock');
}

/** Before the user hears of it. From then on nothing else submits or removes the cards. */
export function noteForUser(
  { rows, mediaType }: { rows: readonly SentFile[]; mediaType: MediaType },
  left: readonly Exclusion[],
  since: string,
): void {
  const tasks = new Map(left.map(({ name, reason }) => [name, reason]));
  const notes = rows.flatMap(({ absPath, filename }) => {
    const forUser = tasks.get(filename);
    const note: SentNote = { absPath, filename, mediaType, since, forUser };
    return forUser ? { id: absPath, note } : [];
  });
  noteBeforeSubmit(KIND, notes, 'shutterstock');
}

/** After the chunk's statuses are stored. */
export function closeNotes(
  { rows, mediaType }: { rows: readonly SentFile[]; mediaType: MediaType },
  files: BatchFiles,
): void {
  const notes = new Map(listSent(mediaType).map((note) => [note.id, note]));
  for (const { absPath, filename } of rows) {
    const [note, file] = [notes.get(absPath), files.get(filename)];
    if (!note || !file || file.state === 'unconfirmed' || file.state === 'parked') continue;
    if (file.state === 'submitted' && !file.outcome) awaitId(note);
    else if (isSettled(file) && !isUnsent(file)) forgetSent(note);
    // Its user may have submitted it by hand just before its card was removed, so the next run looks.
    else if (file.card === 'removed') dropClick(note, Date.now());
    // The user may delete our card and keep his, which can have come during the transfer, too.
    else if (hasNamesake(file) && note.clickedAt === undefined) changeNote(note, { transfer: undefined });
    // After a click that the portal did not answer, a card may still be there only because the list lags.
    else if (!file.doubt && !note.forUser) dropClick(note);
  }
}

/** The file is stored as submitted. */
export function awaitId(note: ListedNote): void {
  changeNote(note, { isStored: true });
}

/** The click is known to have come to nothing. What remains is the copy that waits on the portal. */
export function dropClick(note: ListedNote, removedAt = note.removedAt): void {
  if (note.clickedAt !== undefined || removedAt) changeNote(note, { clickedAt: undefined, removedAt });
}

export function forgetSent({ id }: Pick<ListedNote, 'id'>): void {
  forgetUnfinished(KIND, id);
}

/** The oldest first, with the paths that the files have now. */
export function listSent(mediaType: MediaType): ListedNote[] {
  const notes = listFileNotes<SentNote>(KIND).map(({ id, note }) => ({ ...note, id }));
  const isStale = ({ clickedAt, isStored, forUser, since }: ListedNote) => {
    const isOpen = clickedAt !== undefined || forUser;
    const keptMs = isStored ? ID_AWAITED_MS : isOpen ? Infinity : KEPT_MS;
    return Date.now() - Date.parse(since) > keptMs;
  };
  const stale = new Set(notes.filter(isStale));
  for (const note of stale) forgetSent(note);
  return notes.filter((note) => note.mediaType === mediaType && !stale.has(note));
}

/**
 * To be called before files are sent. From then on a late id could as well be that of the new file. And a file that was
 * renamed since its note was made keeps it when another is sent from its former path.
 */
export function makeWayFor(mediaType: MediaType, rows: readonly SentFile[]): void {
  const names = rows.map(({ filename }) => filename);
  for (const { id, ...note } of listSent(mediaType)) {
    const isStale = note.isStored && isNamesake(note, names);
    if (!isStale && !rows.some(({ absPath }) => absPath === id)) continue;
    if (!isStale) noteOfFiles(KIND, randomUUID(), note);
    forgetUnfinished(KIND, id);
  }
}

/** Nobody but its user submits or removes its card. */
export function isLeftToUser({ transfer, clickedAt }: SentNote): boolean {
  return transfer === undefined && clickedAt === undefined;
}

export function isNamesake({ filename }: SentNote, names: readonly string[]): boolean {
  return names.map(shutterstockNameKey).includes(shutterstockNameKey(filename));
}

function changeNote({ id, ...note }: ListedNote, news: Partial<SentNote>): void {
  noteOfFiles(KIND, id, { ...note, ...news });
}
