import { resolve } from 'node:path';
import type {
  DepositphotosFailure,
  DepositphotosSummary,
} from '../../../../common/agencies/deliveries/depositphotos';
import { namesAt, recordProvenUploads } from '../../../services/status-controller/upload-records';
import { getSetting } from '../../../services/storage/settings';
import { type Emit, emitFile } from '../../core/run-voice';
import {
  hasLeftWhole,
  keepAsUploaded,
  sentAsText,
  type Transit,
  transitsTo,
} from '../../core/same-name/in-transit';
import { MARKED_REASON, readSizes } from '../../core/untracked/files';
import { uploadViaFtps } from '../../transfer/ftp/ftps-uploader';
import { ftpMessage } from '../../transfer/transfer-error-kinds';
import {
  ALL_CONNECTIONS_REJECTED_ERROR,
  RECONNECT_FAILED_ERROR,
  type UploadProgress,
} from '../../transfer/upload-contract';
import { emitPreparing, emitProgress, STOPPED_REASON, stoppingLine, uploadingLine } from '../events';
import { listingFailure } from '../failures';
import {
  forgetLeaving,
  isOnItsWay,
  namesOnTheirWay,
  noteLeaving,
  SETTLE_MINUTES,
  transitsFrom,
} from '../in-transit';
import { log } from '../log';
import type { UnfinishedIndex } from '../portal/unfinished';
import {
  DEPOSITPHOTOS_FTP_CONFIG,
  DEPOSITPHOTOS_LOG_TAG,
  type DepositphotosCredentials,
  depositphotosConnect,
  listRootOnce,
  resolveDepositphotosConcurrency,
} from './connection';

const ALREADY_ON_REASON =
  'a file with this name is already on Depositphotos and may be a different file — not sent, nothing filled';
const IN_FTP_REASON = 'already uploaded, still being processed by Depositphotos';
const PARTIAL_REASON =
  "an incomplete copy from an earlier upload is in Depositphotos' FTP folder — check Unfinished for a broken item";
const JUST_FAILED_REASON = `not sent: an upload that failed a moment ago may still show in Unfinished — run Upload and apply CSV again in ${SETTLE_MINUTES} minutes`;
const INTERRUPTED_ADVICE = 'Depositphotos may drop this file; upload it again in about 20 minutes';

const LISTS = [
  'alreadyOnDepositphotos',
  'markedUploaded',
  'sent',
  'alreadyInFtp',
  'partialInFtp',
  'interrupted',
  'notSent',
] as const;

/** Every name ends in exactly one of the lists. */
export interface Transferred
  extends Pick<DepositphotosSummary, (typeof LISTS)[number] | 'connectionsRefused'> {
  /** When each sent file was through. */
  transferredAt: Map<string, number>;
}

interface TransferContext {
  folder: string;
  emit: Emit;
  signal: AbortSignal;
}

type Failed = { ok: false; failure: DepositphotosFailure };

type DepositphotosTransferResult = ({ ok: true } & Transferred) | Failed;

export function nothingTransferred(): Transferred {
  const left = { alreadyOnDepositphotos: [], markedUploaded: [], alreadyInFtp: [], partialInFtp: [] };
  return { ...left, sent: [], interrupted: [], notSent: [], transferredAt: new Map() };
}

export function addToSummary(summary: DepositphotosSummary, transferred: Transferred): void {
  for (const list of LISTS) summary[list] = summary[list].concat(transferred[list]);
  if (transferred.connectionsRefused) summary.connectionsRefused = transferred.connectionsRefused;
}

/** It fails only before anything was sent. */
export async function runDepositphotosTransfer(
  context: TransferContext,
  credentials: DepositphotosCredentials,
  names: readonly string[],
  unfinished: UnfinishedIndex,
): Promise<DepositphotosTransferResult> {
  const result = nothingTransferred();
  const planned = await planTransfer(context, names, unfinished, result);
  const listed = await listBeforeTransfer(context, credentials, planned, result);
  if (!listed.ok) return listed;
  if (listed.toSend.length > 0) await transfer(context, credentials, listed.toSend, result);
  return { ok: true, ...result };
}

/** The local sizes of the files that may go. A name that Unfinished has is held back: it would become a second item. */
export async function planTransfer(
  { folder, emit, signal }: TransferContext,
  names: readonly string[],
  unfinished: UnfinishedIndex,
  result: Transferred,
): Promise<Map<string, number>> {
  const leave = (list: string[], name: string, status: 'skipped' | 'error', error: string) => {
    list.push(name);
    emitFile(emit, name, status, { error });
  };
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
  const leave = (list: string[], name: string, error: string) => {
    list.push(name);
    emitFile(emit, name, 'skipped', { error });
  };
  const transits = transitsTo('depositphotos');
  const transitOf = transitsFrom(folder);
  for (const [name, local] of planned) {
    const [remote, transit] = [root.get(name), transitOf(name)];
    if (remote === local || (remote === undefined && isOnItsWay(transit)))
      leave(result.alreadyInFtp, name, IN_FTP_REASON);
    else if (remote !== undefined) {
      log().warn(
        `${name} is ${remote} bytes in Depositphotos' FTP folder, ${local} locally — an incomplete copy; not sent, not deleted`,
      );
      leave(result.partialInFtp, name, PARTIAL_REASON);
    } else if (transit && hasLeftWhole(transit)) {
      recordSent(folder, name, transit);
      leave(result.markedUploaded, name, MARKED_REASON);
    } else {
      keepAsUploaded('depositphotos', transits.get(name));
      toSend.push(name);
    }
  }
  return toSend;
}

async function transfer(
  { folder, emit, signal }: TransferContext,
  credentials: DepositphotosCredentials,
  names: readonly string[],
  result: Transferred,
): Promise<void> {
  const total = names.length;
  const undecided = new Set(names);
  const inFlight = new Set<string>();

  const tellStopping = () => emitProgress(emit, stoppingLine(inFlight.size));
  function tellNext(): void {
    if (undecided.size > 0 && !signal.aborted)
      emitProgress(emit, uploadingLine(total - undecided.size + 1, total));
  }

  function fail(name: string, reason: string): void {
    // The pool says "uploading" before it knows whether it has a connection.
    const hadConnection = reason !== RECONNECT_FAILED_ERROR && reason !== ALL_CONNECTIONS_REJECTED_ERROR;
    if (inFlight.has(name) && hadConnection) {
      result.interrupted.push(name);
      log().warn(`${name} was cut off mid-upload: ${reason}`);
      emitFile(emit, name, 'error', { error: `upload interrupted: ${reason} — ${INTERRUPTED_ADVICE}` });
    } else {
      forgetLeaving([name]);
      result.notSent.push(name);
      if (signal.aborted) emitFile(emit, name, 'skipped', { error: STOPPED_REASON });
      else emitFile(emit, name, 'error', { error: `not sent: ${reason}` });
    }
  }

  function onProgress({ fileName: name, status, error }: UploadProgress): void {
    if (!undecided.has(name) || status === 'retrying') return;
    if (status !== 'error') noteLeaving(folder, name, status === 'completed');
    if (status === 'uploading') return void inFlight.add(name);
    if (status === 'error') fail(name, error || 'unknown error');
    else {
      result.sent.push(name);
      result.transferredAt.set(name, Date.now());
      emitFile(emit, name, 'uploaded');
    }
    undecided.delete(name);
    inFlight.delete(name);
    tellNext();
  }

  if (!signal.aborted) emitPreparing(emit, total);
  tellNext();
  signal.addEventListener('abort', tellStopping);
  try {
    const paths = names.map((name) => resolve(folder, name));
    const pool = await uploadViaFtps({ ...DEPOSITPHOTOS_FTP_CONFIG, ...credentials }, paths, onProgress, {
      concurrency: resolveDepositphotosConcurrency(getSetting('depositphotosMaxFtpUpload')),
      // A name that comes again right after a broken transfer is dropped without a word.
      maxRetries: 1,
      logTag: DEPOSITPHOTOS_LOG_TAG,
      signal,
      stopWorkerOnReconnectFailure: true,
      holder: 'depositphotos',
    });
    if (pool.rejectedWorkers > 0) {
      const [accepted, requested] = [pool.connectedWorkers, pool.connectedWorkers + pool.rejectedWorkers];
      result.connectionsRefused = { requested, accepted };
      log().warn(`Depositphotos accepted ${accepted} of ${requested} FTP connections`);
    }
  } catch (error) {
    log().error(`upload failed: ${ftpMessage(error)}`);
  } finally {
    signal.removeEventListener('abort', tellStopping);
  }
  for (const name of undecided) {
    fail(
      name,
      inFlight.has(name) ? 'the upload did not report an end' : 'the upload ended before this file started',
    );
  }
}
