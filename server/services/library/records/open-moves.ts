import { createHash } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { forgetUnfinished, listUnfinished, noteUnfinished } from '../../storage/unfinished-work';

/**
 * A file or folder that moves changes its place on the disk first and in the database then. A program killed in
 * between would no longer know what it has stored about it.
 */
export interface OpenMove {
  /** It could not be renamed and is about to be copied: what is at the new place may be a part only. */
  copying(): Promise<void>;
  /** All of it has been copied, so the next start may finish the move. Or that holds no more. Never fails. */
  copied(isWhole: boolean): void;
  /**
   * Whether the drive of one end of a copy is still there. The mount point of one that was pulled is there, too, and
   * makes everything look removed.
   */
  isStillThere(end: End): Promise<boolean>;
  /** The rows name the new place now. To be called in the transaction that changes them. */
  arrived(): void;
  /** Disk and database agree again, wherever the files are. Never fails. */
  over(): void;
}

export type End = 'from' | 'to';

interface Note {
  from: string;
  to: string;
  hasArrived: boolean;
  /** Once it has begun to copy: where the drives of its two ends are mounted. Earlier versions noted no places here. */
  copiedBetween?: Partial<Record<End, string>>;
  isWhole?: boolean;
}

export type InterruptedMove = OpenMove & Readonly<Note>;

/** To be called before anything is changed, and when nothing is at the new place. */
export function beginMove(from: string, to: string): OpenMove {
  // A second attempt replaces the note of the first, which would otherwise take the result for its leftover.
  const id = createHash('sha256').update(`${from}\0${to}`).digest('hex').slice(0, 32);
  const note = { from, to, hasArrived: false };
  noteUnfinished('move', id, JSON.stringify(note));
  return openMove(id, note);
}

/** What the last run of the program left. */
export function listInterruptedMoves(): InterruptedMove[] {
  return listUnfinished('move').map(({ id, value }) => {
    const note = JSON.parse(value) as Note;
    return { ...note, ...openMove(id, note) };
  });
}

function openMove(id: string, first: Note): OpenMove {
  let note = first;
  const amend = (change: Partial<Note>) => {
    note = { ...note, ...change };
    noteUnfinished('move', id, JSON.stringify(note));
  };
  return {
    copying: async () =>
      amend({ copiedBetween: { from: await mountPointOf(note.from), to: await mountPointOf(note.to) } }),
    isStillThere: async (end) => !note.copiedBetween || isMountPoint(note.copiedBetween[end] ?? ''),
    copied: (isWhole) => attempt(() => amend({ isWhole })),
    arrived: () => amend({ hasArrived: true }),
    over: () => attempt(() => forgetUnfinished('move', id)),
  };
}

/** A note that stays as it was does no harm. */
function attempt(change: () => void): void {
  try {
    change();
  } catch (error) {
    debugError('Folders', `The note of a move stays as it was until the next start: ${errorText(error)}`);
  }
}

/** Where the drive is mounted that holds the path. On Windows a share may still answer when its letter has gone. */
async function mountPointOf(path: string): Promise<string> {
  const folder = dirname(path);
  let place = process.platform === 'win32' ? folder : await realpath(folder);
  while (place !== dirname(place) && !(await isMountPoint(place))) place = dirname(place);
  return place;
}

/** Not of which drive: it may have another number each time that it is mounted, and so may the folders on it. */
async function isMountPoint(place: string): Promise<boolean> {
  const [entry, around] = await Promise.all([stat(place), stat(dirname(place))]).catch(() => []);
  return entry !== undefined && (place === dirname(place) || entry.dev !== around?.dev);
}
