import { stat, statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { StatusEvent, UnwrittenFile } from '../../../../common/events';
import { errorText } from '../../../lib/error-text';
import { busEmit, hasBusReader } from '../../../lib/http/event-bus';
import { checkSourceFor } from '../../sources/source-probe';

const NO_ROOM_CODES = /^E(NOSPC|DQUOT)$/;
/** A drive that is away, a file or an index in use, another photo there, a computer that is short of something. */
const PASSING_CODES =
  /^E(NOENT|NOTDIR|IO|NODEV|NXIO|STALE|NOTCONN|HOST\w+|NET\w+|CONN\w+|TIMEDOUT|BUSY|AGAIN|[MN]FILE|NOMEM)$|^SQLITE_(BUSY|FULL)|^EXCHANGED$/;
/** Ours, and those of a client that was ended with the program. */
const PASSING_TEXTS = /file_in_use|is ending|has ended|does not start/;

/** Why the same write may succeed later without anybody mending the file, if it may. */
export async function passingCause(
  error: unknown,
  filePath: string,
): Promise<'no-room' | 'other' | undefined> {
  const code = (error as NodeJS.ErrnoException | null)?.code ?? '';
  if (NO_ROOM_CODES.test(code)) return 'no-room';
  if (PASSING_CODES.test(code) || PASSING_TEXTS.test(errorText(error))) return 'other';
  // The place of a drive that was mounted by hand stays, and is empty.
  const source = await checkSourceFor(filePath, { fresh: true, emptyIsAway: true });
  if ((source?.state ?? 'ok') !== 'ok') return 'other';
  return (await lacksRoom(filePath)) ? 'no-room' : undefined;
}

/** A slow disk or a short break, but perhaps a file that ExifTool will never get through: worth a few more tries. */
export function isDoubtful(error: unknown): boolean {
  return /timeout|waited \d+|does not start|error (writing|creating|renaming|opening)|file not found|^UNKNOWN/i.test(
    errorText(error),
  );
}

/** ExifTool does not say when the disk is full. */
async function lacksRoom(filePath: string): Promise<boolean> {
  try {
    const [{ size }, { blocks, bavail, bsize }] = await Promise.all([stat(filePath), statfs(filePath)]);
    // Some shares tell no size at all.
    return blocks > 0 && bavail * bsize < size + TEXTS_BYTES;
  } catch {
    return false;
  }
}

const TEXTS_BYTES = 64 * 1024;

/** Room may be about to be made. */
const FULL_MS = 60_000;
/** Much longer than until the next try: where none has failed for so long, there was room. */
const ROOM_AGAIN_MS = 3 * 60_000;

let full = { since: 0, last: Number.NEGATIVE_INFINITY, isTold: false };

/** For each write that finds no room. The user hears of it once, however many files and tries there are. */
export function noteFullDisk(filePath: string): void {
  const now = performance.now();
  if (now - full.last > ROOM_AGAIN_MS) full = { since: now, last: now, isTold: false };
  full.last = now;
  if (full.isTold || now - full.since < FULL_MS) return;
  full.isTold = tell({ type: 'metadata:disk-full', folder: dirname(filePath) });
}

export function tellUnwritten(files: UnwrittenFile[]): boolean {
  return tell({ type: 'metadata:write-failed', files });
}

/** Tells the user, if there is one to tell. */
function tell(payload: StatusEvent): boolean {
  if (!hasBusReader()) return false;
  busEmit('status', { type: payload.type, payload });
  return true;
}
