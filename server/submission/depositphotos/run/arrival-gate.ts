/*
 * Only an item in Unfinished proves that a file has arrived. The FTP root tells no more than whether the agency is
 * still taking it in: a file that it discards leaves the root like any other.
 */

import type { ArrivalStatus } from '../../../../common/agencies/deliveries/depositphotos';
import { errorText } from '../../../lib/error-text';
import { sleep } from '../../../lib/waits';
import { isVideoFile } from '../../../services/sources/scanner';
import { createLine, type Line } from '../../transfer/ftp/ftp-line';
import type { FtpConnect } from '../../transfer/ftp/ftp-session';
import { ftpMessage } from '../../transfer/transfer-error-kinds';
import { listRoot } from '../ftp/connection';
import { DEPOSITPHOTOS_ARRIVAL_TIMEOUT_MS } from '../in-transit';
import { log } from '../log';
import { DepositphotosLoggedOutError } from '../portal/page-portal';
import type { UnfinishedIndex } from '../portal/unfinished';

export const DEPOSITPHOTOS_GATE_POLL_MS = 15_000;
const DEPOSITPHOTOS_DROP_GRACE_MS = 3 * 60_000;
const DEPOSITPHOTOS_MAX_FAILED_READS = 3;
const DEPOSITPHOTOS_TOO_FAST_MS = 10_000;

export interface ArrivalProgress {
  remaining: number;
  total: number;
  elapsedSec: number;
}

export interface ArrivalOptions {
  /** Without it every name is looked for in Unfinished only. */
  connect?: FtpConnect;
  /** Names that never were in the FTP root. They are never called dropped. */
  untracked?: readonly string[];
  readPortal(): Promise<UnfinishedIndex>;
  relogin(): Promise<boolean>;
  signal: AbortSignal;
  transferredAt?: ReadonlyMap<string, number>;
  /** How long a name that has left the root may take to show. With 0 a missing one is not found, not dropped. */
  graceMs?: number;
  onProgress?(progress: ArrivalProgress): void;
  /** Told at once: the program may be closed before the wait ends. */
  onArrived?(names: string[]): void;
}

export interface ArrivalResult {
  status: ArrivalStatus;
  arrived: string[];
  dropped: string[];
  notFound: string[];
  pending: string[];
  /** The last good read. */
  latest?: UnfinishedIndex;
  error?: string;
}

interface Waiter {
  isTracked: boolean;
  /** Sent by this run, or seen in the FTP root. What had left before, the user may have submitted since. */
  wasSeen: boolean;
  /** Good looks in a row that lacked the name. */
  absences: number;
  leftAt?: number;
  wasEverAbsent?: boolean;
}

/** What one poll saw. A look that failed is missing, and says nothing. */
interface Poll {
  root?: ReadonlyMap<string, number>;
  index?: UnfinishedIndex;
  now: number;
}

export async function waitForArrival(
  names: readonly string[],
  options: ArrivalOptions,
): Promise<ArrivalResult> {
  const { connect, signal, graceMs = DEPOSITPHOTOS_DROP_GRACE_MS } = options;
  const untracked = new Set(connect ? options.untracked : names);
  const waiting = new Map<string, Waiter>(
    names.map((name) => [
      name,
      { isTracked: !untracked.has(name), wasSeen: options.transferredAt?.has(name) ?? false, absences: 0 },
    ]),
  );
  const total = waiting.size;
  const found: Omit<ArrivalResult, 'status' | 'pending'> = { arrived: [], dropped: [], notFound: [] };
  const end = (status: ArrivalStatus): ArrivalResult => ({ ...found, status, pending: [...waiting.keys()] });
  if (total === 0) return end('done');

  const line = connect && createLine(connect);
  const read = createReader(options);
  const start = Date.now();
  try {
    while (!signal.aborted) {
      const needsRoot = [...waiting.values()].some(({ isTracked }) => isTracked);
      if (!needsRoot) line?.close();
      const root = line && needsRoot ? await lookAtRoot(line, signal) : undefined;
      if (signal.aborted) break;
      const { index, error } = await read();
      if (signal.aborted) break;
      if (error) return { ...end('error'), error };
      if (index) found.latest = index;

      const poll = { root, index, now: Date.now() };
      const arrived = [...waiting.keys()].filter((name) => index?.has(name));
      for (const name of arrived) waiting.delete(name);
      found.arrived = found.arrived.concat(arrived);
      if (arrived.length > 0) options.onArrived?.(arrived);
      for (const [name, waiter] of waiting) {
        noteFirstAbsence(name, waiter, poll, options.transferredAt?.get(name));
        if (!isLost(name, waiter, poll, graceMs)) continue;
        if (graceMs > 0 && hasNameLike(name, index)) {
          // Never called lost from now on: its user may submit that item while the run still waits.
          waiter.isTracked = false;
          continue;
        }
        waiting.delete(name);
        found[graceMs > 0 ? 'dropped' : 'notFound'].push(name);
        log().warn(`${name} ${howLost(waiter, graceMs)}`);
      }
      if (waiting.size === 0) return end('done');

      const elapsed = poll.now - start;
      options.onProgress?.({
        remaining: waiting.size,
        total,
        elapsedSec: Math.max(0, Math.floor(elapsed / 1000)),
      });
      if (elapsed >= DEPOSITPHOTOS_ARRIVAL_TIMEOUT_MS) {
        const still = [...waiting.keys()].join(', ');
        log().warn(`arrival wait: timed out with ${waiting.size} still being processed: ${still}`);
        return end('timeout');
      }
      await sleep(Math.min(DEPOSITPHOTOS_GATE_POLL_MS, DEPOSITPHOTOS_ARRIVAL_TIMEOUT_MS - elapsed), signal);
    }
    return end('aborted');
  } finally {
    line?.close();
  }
}

/** FTP trouble never ends the wait; the agency closes idle sessions anyway. */
async function lookAtRoot(line: Line, signal: AbortSignal): Promise<Poll['root']> {
  const listing = await listRoot(line, signal);
  if (listing.ok) return listing.files;
  if (!signal.aborted) log().warn(`arrival wait: FTP listing failed — ${ftpMessage(listing.error)}`);
  line.close();
}

/** A read gives the index, or the error that ends the wait, or neither. */
function createReader({ readPortal, relogin, signal }: ArrivalOptions) {
  let failedReads = 0;
  let hasLoggedIn = false;
  return async (): Promise<{ index?: UnfinishedIndex; error?: string }> => {
    try {
      const index = await readPortal();
      failedReads = 0;
      return { index };
    } catch (thrown) {
      if (signal.aborted) return {};
      if (thrown instanceof DepositphotosLoggedOutError) {
        if (hasLoggedIn) return { error: 'Depositphotos logged out again during the wait' };
        hasLoggedIn = true;
        log().warn('arrival wait: Depositphotos is logged out — logging in again');
        return (await relogin()) ? {} : { error: 'Depositphotos login was not completed during the wait' };
      }
      const error = errorText(thrown);
      log().warn(
        `arrival wait: Unfinished read failed (${++failedReads} of ${DEPOSITPHOTOS_MAX_FAILED_READS}): ${error}`,
      );
      return failedReads >= DEPOSITPHOTOS_MAX_FAILED_READS ? { error } : {};
    }
  };
}

/** Counts this poll for a name that Unfinished did not show. */
function isLost(name: string, waiter: Waiter, { root, index, now }: Poll, graceMs: number): boolean {
  if (!waiter.isTracked) return index !== undefined && ++waiter.absences >= 2 && graceMs === 0;
  if (!root) return false;
  if (root.has(name)) {
    waiter.wasSeen = true;
    waiter.absences = 0;
    waiter.leftAt = undefined;
  } else if (++waiter.absences === 2) waiter.leftAt = now;
  const isSure = waiter.wasSeen || graceMs === 0;
  return isSure && index !== undefined && waiter.leftAt !== undefined && now - waiter.leftAt >= graceMs;
}

/** The agency may list a file under a name that it has tidied. */
function hasNameLike(name: string, index: UnfinishedIndex = new Map()): boolean {
  return [...index.keys()].some((listed) => looseKey(listed) === looseKey(name));
}

function looseKey(name: string): string {
  const plain = name.normalize('NFD').replace(/[\u0300-\u036f]/g, '');
  return plain.toLowerCase().replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ');
}

function howLost({ isTracked }: Waiter, graceMs: number): string {
  if (!isTracked) return 'is not in Unfinished after two reads';
  return graceMs > 0
    ? 'left the FTP folder and never appeared in Unfinished'
    : 'is in neither the FTP folder nor Unfinished';
}

/** For the log only. A video needs half a minute to be taken in, a JPEG a few seconds. */
function noteFirstAbsence(name: string, waiter: Waiter, { root, now }: Poll, transferredAt?: number): void {
  if (!root || root.has(name) || waiter.wasEverAbsent) return;
  waiter.wasEverAbsent = true;
  if (transferredAt === undefined || now - transferredAt >= DEPOSITPHOTOS_TOO_FAST_MS) return;
  const left = `${name} left the FTP folder ${Math.round((now - transferredAt) / 1000)} s after its transfer`;
  if (isVideoFile(name)) log().warn(`${left} — Depositphotos may have dropped it`);
  else log().debug(`${left} (an image — normal)`);
}
