import type { DepositphotosFailure } from '../../../../common/agencies/deliveries/depositphotos';
import { namesAt, recordProvenUploads } from '../../../services/status-controller/upload-records';
import { type Emit, emitFile } from '../../core/run-voice';
import {
  hasLeftWhole,
  keepAsUploaded,
  sentAsText,
  type Transit,
  transitsTo,
} from '../../core/same-name/in-transit';
import { MARKED_REASON, readSizes } from '../../core/untracked/files';
import { ftpMessage } from '../../transfer/transfer-error-kinds';
import { STOPPED_REASON } from '../events';
import { listingFailure } from '../failures';
import { forgetLeaving, isOnItsWay, namesOnTheirWay, SETTLE_MINUTES, transitsFrom } from '../in-transit';
import { log } from '../log';
import type { UnfinishedIndex } from '../portal/unfinished';
import { type DepositphotosCredentials, depositphotosConnect, listRootOnce } from './connection';
import type { Transferred } from './transferred';

const ALREADY_ON_REASON =
  'a file with this name is already on Depositphotos and may be a different file — not sent, nothing filled';
const IN_FTP_REASON = 'already uploaded, still being processed by Depositphotos';
const PARTIAL_REASON =
  "an incomplete copy from an earlier upload is in Depositphotos' FTP folder — check Unfinished for a broken item";
const JUST_FAILED_REASON = `not sent: an upload that failed a moment ago may still show in Unfinished — run Upload and apply CSV again in ${SETTLE_MINUTES} minutes`;

export interface TransferContext {
  folder: string;
  emit: Emit;
  signal: AbortSignal;
}

export type Failed = { ok: false; failure: DepositphotosFailure };

/** The local sizes of the files that may go. A name that Unfinished has is held back: it would become a second item. */
export async function planTransfer(
  { folder, emit, signal }: TransferContext,
  names: readonly string[],
  unfinished: UnfinishedIndex,
  result: Transferred,
): Promise<Map<string, number>> {
  const leave = leavingOut(emit);
  const transitOf = transitsFrom(folder);
  const due = namesOnTheirWay();
  const nameThere = namesAt('depositphotos', folder);
  const newNames: string[] = [];
  for (const name of names) {
    const transit = transitOf(name);
    // Another folder's file, whose item this run would take for its own, and fill.
    const isAnothers = due.has(name) && transit?.name !== name;
    const hasArrived = transit && unfinished.has(transit.name);
    const sentAs = nameThere(name);
    if (transit && transit.name !== name && (hasArrived || isOnItsWay(transit))) {
      leave(result.notSent, name, 'skipped', sentAsText(transit));
      if (hasArrived) recordSent(folder, name, transit);
    } else if (unfinished.has(name) || isAnothers)
      leave(result.alreadyOnDepositphotos, name, 'skipped', ALREADY_ON_REASON);
    else if (sentAs && unfinished.has(sentAs))
      leave(result.notSent, name, 'skipped', sentAsText({ name: sentAs }));
    else if (sentAs && !isOnItsWay(transit)) {
      if (transit) forgetLeaving([transit.name]);
      leave(result.markedUploaded, name, 'skipped', MARKED_REASON);
    } else if (transit?.isDoubtful && isOnItsWay(transit))
      leave(result.notSent, name, 'error', JUST_FAILED_REASON);
    else newNames.push(name);
  }
  const sizes = await readSizes(folder, newNames, (name, error) =>
    leave(result.notSent, name, 'error', `not sent: the local file could not be read (${ftpMessage(error)})`),
  );
  if (!signal.aborted) return sizes;
  for (const name of sizes.keys()) leave(result.notSent, name, 'skipped', STOPPED_REASON);
  return new Map();
}

function recordSent(folder: string, name: string, sent: Transit): void {
  recordProvenUploads('depositphotos', folder, [name], [sent.name]);
  forgetLeaving([sent.name]);
}

export async function listBeforeTransfer(
  context: TransferContext,
  credentials: DepositphotosCredentials,
  planned: ReadonlyMap<string, number>,
  result: Transferred,
): Promise<{ ok: true; toSend: string[] } | Failed> {
  if (planned.size === 0) return { ok: true, toSend: [] };
  const listing = await listRootOnce(depositphotosConnect(credentials), context.signal);
  // Whoever sends them finds the stop, and says so for each.
  if (context.signal.aborted) return { ok: true, toSend: [...planned.keys()] };
  if (!listing.ok) return { ok: false, failure: listingFailure(listing.error) };
  return { ok: true, toSend: leaveOutSent(context, planned, listing.files, result) };
}

/** Sorts out what lies in the FTP root, or has left it. Nothing there is deleted or overwritten. */
export function leaveOutSent(
  { folder, emit }: Omit<TransferContext, 'signal'>,
  planned: ReadonlyMap<string, number>,
  root: ReadonlyMap<string, number>,
  result: Transferred,
): string[] {
  const toSend: string[] = [];
  const leave = leavingOut(emit);
  const transits = transitsTo('depositphotos');
  const transitOf = transitsFrom(folder);
  for (const [name, local] of planned) {
    const [remote, transit] = [root.get(name), transitOf(name)];
    if (remote === local || (remote === undefined && isOnItsWay(transit)))
      leave(result.alreadyInFtp, name, 'skipped', IN_FTP_REASON);
    else if (remote !== undefined) {
      log().warn(
        `${name} is ${remote} bytes in Depositphotos' FTP folder, ${local} locally — an incomplete copy; not sent, not deleted`,
      );
      leave(result.partialInFtp, name, 'skipped', PARTIAL_REASON);
    } else if (transit && hasLeftWhole(transit)) {
      recordSent(folder, name, transit);
      leave(result.markedUploaded, name, 'skipped', MARKED_REASON);
    } else {
      keepAsUploaded('depositphotos', transits.get(name));
      toSend.push(name);
    }
  }
  return toSend;
}

function leavingOut(emit: Emit) {
  return (list: string[], name: string, status: 'skipped' | 'error', error: string) => {
    list.push(name);
    emitFile(emit, name, status, { error });
  };
}
