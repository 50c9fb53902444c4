/*
 * Files that went up, but that no run has seen listed: it was stopped or killed, lost its session, or gave up waiting.
 * They have no upload record, and the listing does not show them for a while, so the next run would send them again.
 */
import { resolve } from 'node:path';
import { forgetTransit, noteTransit } from '../../core/same-name/in-transit';
import { nameKey } from '../portal/listing';
import type { OnLeaving } from '../portal/uploader';
import { pond5IngestTimeoutMs } from './outcome';

/** Keeps the notes of one upload up to date. */
export function leavingNotes(folder: string): OnLeaving {
  const whole = new Set<string>();
  let doubted: readonly string[] = [];
  return ({ complete, doubtful, isOver }) => {
    const leftAt = Date.now();
    const dueAt = leftAt + pond5IngestTimeoutMs([...complete, ...doubtful]);
    const note = (name: string, isDoubtful: boolean) => {
      const absPath = resolve(folder, name);
      noteTransit('pond5', nameKey(name), { name, absPath, leftAt, dueAt, isDoubtful });
    };
    // All of them once more at the end: Pond5 may take the files of a long upload in only then.
    for (const name of complete) {
      if (isOver || !whole.has(name)) note(name, false);
      whole.add(name);
    }
    for (const name of doubtful) note(name, true);
    noteListed(doubted.filter((name) => !whole.has(name) && !doubtful.includes(name)));
    doubted = doubtful;
  };
}

export function noteListed(names: readonly string[]): void {
  for (const name of names) forgetTransit('pond5', nameKey(name));
}
