import { createHash } from 'node:crypto';
import { stat } from 'node:fs/promises';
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
   * Whether the folder around one end of a copy is still what it was. The mount point of a drive that was pulled is
   * there, too, and makes everything look removed.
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
  /** Once it has begun to copy: what lay around its two ends. */
  copiedBetween?: Record<End, Surroundings>;
  isWhole?: boolean;
}

type Surroundings = 'drive' | 'folder' | undefined;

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
      amend({ copiedBetween: { from: await folderAround(note.from), to: await folderAround(note.to) } }),
    isStillThere: async (end) =>
      !note.copiedBetween || note.copiedBetween[end] === (await folderAround(note[end])),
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

/** Not which one it is: drives, and folders on cards, may get other numbers each time that they are mounted. */
async function folderAround(path: string): Promise<Surroundings> {
  const folder = dirname(path);
  const [entry, around] = await Promise.all([stat(folder), stat(dirname(folder))]).catch(() => []);
  return entry && (entry.dev === around?.dev ? 'folder' : 'drive');
}
