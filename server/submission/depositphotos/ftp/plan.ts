import type { DepositphotosFailure } from '../../../../common/agencies/deliveries/depositphotos';
import { recordProvenUploads } from '../../../services/status-controller/upload-records';
import { type Emit, emitFile } from '../../core/run-voice';
import { hasLeftWhole, isOverdue, keepAsUploaded, type Transit } from '../../core/same-name/in-transit';
import { MARKED_REASON, readSizes, sentAsText } from '../../core/untracked/files';
import { type Found, standingsIn } from '../../core/untracked/standing';
import { ftpMessage } from '../../transfer/transfer-error-kinds';
import { STOPPED_REASON } from '../events';
import { listingFailure } from '../failures';
import { forgetLeaving, SETTLE_MINUTES } from '../in-transit';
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

/** What is not known to be at Depositphotos. The FTP folder has the last word on it. */
export type Planned = ReadonlyMap<string, Found & { size: number }>;

/**
 * A name that Unfinished has is held back: it would become a second item. If the item is surely this file's, whose run
 * was stopped before it showed, it is filled like one that is still awaited.
 */
export async function planTransfer(
  { folder, emit, signal }: TransferContext,
  names: readonly string[],
  unfinished: UnfinishedIndex,
  result: Transferred,
): Promise<Planned> {
  const leave = leavingOut(emit);
  const isListed = (name: string) => unfinished.has(name);
  const find = standingsIn('depositphotos', folder, isListed);
  const found = new Map<string, Found>();
  for (const name of names) {
    const file = find(name);
    const { standing, own, last, sentAs } = file;
    // It has arrived, whatever has its present name there.
    if (own && own.name !== name && isListed(own.name)) recordSent(folder, name, own);
    const hasJustLeft = own && own === last && hasLeftWhole(own) && !isOverdue(own);
    if (standing === 'listed' && hasJustLeft) {
      leave(result.alreadyInFtp, name, 'skipped', IN_FTP_REASON);
      continue;
    }
    switch (standing) {
      case 'listed':
      // Another folder's file, whose item this run would take for its own, and fill.
      case 'name taken':
        leave(result.alreadyOnDepositphotos, name, 'skipped', ALREADY_ON_REASON);
        break;
      case 'renamed':
        leave(result.notSent, name, 'skipped', sentAsText(sentAs));
        break;
      case 'marked':
        if (own) forgetLeaving([own.name]);
        leave(result.markedUploaded, name, 'skipped', MARKED_REASON);
        break;
      case 'doubtful':
        leave(result.notSent, name, 'error', JUST_FAILED_REASON);
        break;
      case 'on its way':
      case 'left':
      case 'new':
        found.set(name, file);
    }
  }
  const sizes = await readSizes(folder, [...found.keys()], (name, error) =>
    leave(result.notSent, name, 'error', `not sent: the local file could not be read (${ftpMessage(error)})`),
  );
  if (!signal.aborted)
    return new Map([...sizes].map(([name, size]) => [name, { ...found.get(name)!, size }]));
  leaveStopped(emit, sizes.keys(), result);
  return new Map();
}

function leaveStopped(emit: Emit, names: Iterable<string>, { notSent }: Transferred): void {
  for (const name of names) leavingOut(emit)(notSent, name, 'skipped', STOPPED_REASON);
}

function recordSent(folder: string, name: string, sent: Transit): void {
  recordProvenUploads('depositphotos', folder, [name], [sent.name]);
  forgetLeaving([sent.name]);
}

export async function listBeforeTransfer(
  context: TransferContext,
  credentials: DepositphotosCredentials,
  planned: Planned,
  result: Transferred,
): Promise<{ ok: true; toSend: string[] } | Failed> {
  if (planned.size === 0) return { ok: true, toSend: [] };
  const listing = await listRootOnce(depositphotosConnect(credentials), context.signal);
  if (context.signal.aborted) {
    leaveStopped(context.emit, planned.keys(), result);
    return { ok: true, toSend: [] };
  }
  if (!listing.ok) return { ok: false, failure: listingFailure(listing.error) };
  return { ok: true, toSend: leaveOutSent(context, planned, listing.files, result) };
}

/** Sorts out what lies in the FTP root, or has left it. Nothing there is deleted or overwritten. */
export function leaveOutSent(
  { folder, emit }: Omit<TransferContext, 'signal'>,
  planned: Planned,
  root: ReadonlyMap<string, number>,
  result: Transferred,
): string[] {
  const toSend: string[] = [];
  const leave = leavingOut(emit);
  for (const [name, { size: local, standing, own, last }] of planned) {
    // What lies there under the present name of a renamed file is another's copy.
    const remote = standing === 'left' && own?.name !== name ? undefined : root.get(name);
    // Every edit of its texts changes the local size.
    const isWhole = remote === local || (own !== undefined && hasLeftWhole(own));
    if (remote === undefined ? standing === 'on its way' : isWhole)
      leave(result.alreadyInFtp, name, 'skipped', IN_FTP_REASON);
    else if (remote !== undefined) {
      log().warn(
        `${name} is ${remote} bytes in Depositphotos' FTP folder, ${local} locally — an incomplete copy; not sent, not deleted`,
      );
      leave(result.partialInFtp, name, 'skipped', PARTIAL_REASON);
    } else if (own && standing === 'left') {
      recordSent(folder, name, own);
      leave(result.markedUploaded, name, 'skipped', MARKED_REASON);
    } else {
      keepAsUploaded('depositphotos', last);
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
