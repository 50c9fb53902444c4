import { resolve } from 'node:path';
import { countOf, emitFile } from '../../core/run-voice';
import { emitProgress, type Progress, STOPPED_REASON } from '../events';
import { runDepositphotosTransfer } from '../ftp/transfer';
import { addToSummary, nothingTransferred, type Transferred } from '../ftp/transferred';
import { forgetLeaving, noteFailedPost, noteLeaving } from '../in-transit';
import { log } from '../log';
import type { UnfinishedIndex } from '../portal/unfinished';
import { type PortalUploadFailure, portalFailureText } from '../portal/upload/rules';
import { uploadViaPortal } from '../portal/upload/upload';
import { noteGate, type Run, waitIn } from './run-state';

const FEWER_FILES_OR_FTP =
  'run Upload and apply CSV again with fewer files, or save your FTP login in Settings → Credentials to send it by FTP';

/** The files that are on their way in, and those of them that never were in the FTP root. */
export interface Expected {
  names: string[];
  untracked: string[];
}

export async function uploadThroughWebsite(
  { folder, emit, signal, holder, tokens }: Run,
  names: readonly string[],
  isShown: (line: Progress) => boolean = () => true,
): Promise<{ uploaded: string[]; failed: PortalUploadFailure[] }> {
  // First, because reading it may take a login, and with that another browser.
  if (names.length > 0 && !signal.aborted && !tokens.current()) await tokens.refresh();
  const files = names.map((name) => ({ name, absPath: resolve(folder, name) }));
  const results = await uploadViaPortal(files, {
    tokens,
    userAgent: await holder.userAgent(),
    signal,
    onProgress: (line) => isShown(line) && emitProgress(emit, line),
    onPosting: (name) => noteLeaving(folder, name),
    onResult(result) {
      if (result.ok) {
        noteLeaving(folder, result.name, true);
        emitFile(emit, result.name, 'uploaded');
      } else if (result.posted) noteFailedPost(folder, result.name);
    },
  });
  return {
    uploaded: namesOf(results.filter(({ ok }) => ok)),
    failed: results.filter((result) => !result.ok),
  };
}

export function namesOf(results: readonly { name: string }[]): string[] {
  return results.map(({ name }) => name);
}

/** "unchecked": nobody could look whether the website made an item after all. */
export function leaveNotSent(
  { summary, emit }: Run,
  failed: readonly PortalUploadFailure[],
  why: 'stop' | 'noLogin' | 'unchecked',
): void {
  for (const file of failed) {
    // By FTP, too, a file goes only when it is here and whole.
    const needsLogin = why === 'noLogin' && !['local', 'unfinished'].includes(file.cause);
    summary.notSent.push(file.name);
    summary.ftpLoginNeeded ||= needsLogin;
    if (why === 'stop' && !file.posted) emitFile(emit, file.name, 'skipped', { error: STOPPED_REASON });
    else {
      const advice = needsLogin ? adviceWithoutLogin(file) : 'run Upload and apply CSV again';
      emitFile(emit, file.name, 'error', { error: `not sent: ${portalFailureText(file)} — ${advice}` });
    }
  }
}

function adviceWithoutLogin({ cause }: PortalUploadFailure): string {
  const wasSlow = cause === 'timeout' || cause === 'tooSlow';
  return wasSlow ? FEWER_FILES_OR_FTP : 'no FTP login is saved to send it by FTP instead';
}

/** Sends the rest by FTP, where there is a login, and waits once for it and for what was awaited before. */
export async function fallbackThenWait(
  run: Run,
  rest: readonly PortalUploadFailure[],
  index: UnfinishedIndex,
  before: Expected,
): Promise<void> {
  const { sent, alreadyInFtp, transferredAt } = await sendByFtp(run, rest, index);
  const names = [...before.names, ...sent, ...alreadyInFtp];
  if (names.length === 0) return;
  if (run.signal.aborted) return noteGate(run.summary, 'aborted');
  await waitIn(run, names, { untracked: before.untracked, transferredAt });
  run.summary.ftpFallback = sent.filter((name) => run.arrived.has(name));
}

async function sendByFtp(
  run: Run,
  rest: readonly PortalUploadFailure[],
  index: UnfinishedIndex,
): Promise<Transferred> {
  const { credentials, summary, emit } = run;
  if (!credentials || rest.length === 0) {
    leaveNotSent(run, rest, 'noLogin');
    return nothingTransferred();
  }
  const names = namesOf(rest);
  // Before FTP takes them, the website has had its time to show them.
  forgetLeaving(names);
  const files = countOf(names.length);
  log().info(`sending ${files} by FTP that the Depositphotos website did not take: ${names.join(', ')}`);
  const transfer = await runDepositphotosTransfer(run, credentials, names, index);
  if (transfer.ok) {
    addToSummary(summary, transfer);
    return transfer;
  }
  log().warn(
    `FTP fallback: the FTP folder could not be listed (${transfer.failure.code}) — ${files} not sent`,
  );
  for (const name of names) {
    summary.notSent.push(name);
    emitFile(emit, name, 'error', { error: `not sent: ${transfer.failure.error}` });
  }
  return nothingTransferred();
}
