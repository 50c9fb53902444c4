import { randomUUID } from 'node:crypto';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { forgetUnfinished, listUnfinished, noteUnfinished } from '../../storage/unfinished-work';

/**
 * A file or folder that moves changes its place on the disk first and in the database then. A program killed in
 * between would no longer know what it has stored about it.
 */
export interface OpenMove {
  /** The rows name the new place now. To be called in the transaction that changes them. */
  arrived(): void;
  /** Disk and database agree again, wherever the files are. Never fails: a note that stays does no harm. */
  over(): void;
}

export interface InterruptedMove extends OpenMove {
  from: string;
  to: string;
  hasArrived: boolean;
}

/** To be called before anything is changed, and when nothing is at the new place. */
export function beginMove(from: string, to: string): OpenMove {
  const id = randomUUID();
  const move = openMove(id, from, to);
  noteUnfinished('move', id, JSON.stringify({ from, to, hasArrived: false }));
  return move;
}

/** What the last run of the program left. */
export function listInterruptedMoves(): InterruptedMove[] {
  return listUnfinished('move').map(({ id, value }) => {
    const { from, to, hasArrived } = JSON.parse(value) as Pick<InterruptedMove, 'from' | 'to' | 'hasArrived'>;
    return { from, to, hasArrived, ...openMove(id, from, to) };
  });
}

function openMove(id: string, from: string, to: string): OpenMove {
  return {
    arrived: () => noteUnfinished('move', id, JSON.stringify({ from, to, hasArrived: true })),
    over: () => {
      try {
        forgetUnfinished('move', id);
      } catch (error) {
        debugError('Folders', `The note of a finished move stays until the next start: ${errorText(error)}`);
      }
    },
  };
}
