/* Upload through the website. What it does not take may go by FTP, once, and never if Unfinished shows it. */

import { sleep } from '../../../lib/waits';
import { countOf, emitFile } from '../../core/run-voice';
import { minutesAndSeconds } from '../../core/untracked/voice';
import { emitPreparing, emitProgress } from '../events';
import { leaveOutSent, listBeforeTransfer, planTransfer } from '../ftp/plan';
import { addToSummary, nothingTransferred } from '../ftp/transferred';
import { DEPOSITPHOTOS_FALLBACK_SETTLE_MS, SETTLE_MINUTES } from '../in-transit';
import { log } from '../log';
import { readUnfinishedWithRelogin } from '../portal/session-holder';
import type { UnfinishedIndex } from '../portal/unfinished';
import type { PortalUploadFailure } from '../portal/upload/rules';
import { DEPOSITPHOTOS_GATE_POLL_MS } from './arrival-gate';
import { noteArrived, noteGate, noteRead, type Run, waitIn } from './run-state';
import {
  type Expected,
  fallbackThenWait,
  leaveNotSent,
  namesOf,
  uploadThroughWebsite,
} from './website-steps';

const NOTHING: Expected = { names: [], untracked: [] };

export async function runPortalPhase(
  run: Run,
  names: readonly string[],
  unfinished: UnfinishedIndex,
): Promise<void> {
  const { summary, signal, credentials } = run;
  const toSend = await plan(run, names, unfinished);
  if (toSend.length > 0 && !signal.aborted) emitPreparing(run.emit, toSend.length);
  const { uploaded, failed } = await uploadThroughWebsite(run, toSend);
  summary.sent = summary.sent.concat(uploaded);
  const awaited = { names: [...uploaded, ...summary.alreadyInFtp], untracked: uploaded };
  if (signal.aborted) return stop(run, failed);

  const posted = failed.filter((file) => file.posted);
  if (failed.length > 0 && run.holder.reloginFailed()) {
    // Without a session nothing can be looked up. What was never posted cannot be there.
    const unposted = failed.filter((file) => !file.posted);
    const fate = credentials ? 'sent by FTP' : 'not sent';
    log().warn(
      `the repeated Depositphotos login was not completed — ${countOf(posted.length)} not checked, ${countOf(unposted.length)} ${fate}`,
    );
    leaveNotSent(run, posted, 'unchecked');
    return fallbackThenWait(run, unposted, unfinished, awaited);
  }
  if (failed.length === 0 || !credentials) return fallbackThenWait(run, failed, unfinished, awaited);
  if (posted.length === 0) return rereadThenFallback(run, failed, awaited);

  await settle(run, awaited, failed.length);
  if (signal.aborted) return stop(run, failed);
  if (summary.gate === 'error') return leaveNotSent(run, failed, 'unchecked');
  return rereadThenFallback(run, failed, NOTHING);
}

/** The names to post. A file that an earlier run left in the FTP root would become a second item. */
async function plan(run: Run, names: readonly string[], unfinished: UnfinishedIndex): Promise<string[]> {
  const lists = nothingTransferred();
  const planned = await planTransfer(run, names, unfinished, lists);
  const guard = run.credentials && (await listBeforeTransfer(run, run.credentials, planned, lists));
  if (guard && !guard.ok) {
    const { code, error } = guard.failure;
    log().warn(
      `FTP duplicate-guard listing failed (${code}: ${error}) — going on through the Depositphotos website`,
    );
  }
  const toSend = guard?.ok ? guard.toSend : leaveOutSent(run, planned, new Map(), lists);
  addToSummary(run.summary, lists);
  return toSend;
}

function stop(run: Run, failed: readonly PortalUploadFailure[]): void {
  leaveNotSent(run, failed, 'stop');
  noteGate(run.summary, 'aborted');
}

/** Waits for the other files meanwhile. */
async function settle(run: Run, { names, untracked }: Expected, count: number): Promise<void> {
  const start = Date.now();
  const timeLeft = () => start + DEPOSITPHOTOS_FALLBACK_SETTLE_MS - Date.now();
  const tell = () => {
    const elapsed = minutesAndSeconds(Math.floor((Date.now() - start) / 1000));
    const message = `Waiting at least ${SETTLE_MINUTES} min so nothing is uploaded twice, then sending ${countOf(count)} by FTP (${elapsed} elapsed)…`;
    emitProgress(run.emit, {
      code: 'settling',
      message,
      params: { count, minutes: SETTLE_MINUTES, elapsed },
    });
  };
  if (names.length > 0 && (await waitIn(run, names, { untracked, onProgress: tell })).status === 'error')
    return;
  while (timeLeft() > 0 && !run.signal.aborted) {
    tell();
    await sleep(Math.min(DEPOSITPHOTOS_GATE_POLL_MS, timeLeft()), run.signal);
  }
}

async function rereadThenFallback(
  run: Run,
  failed: readonly PortalUploadFailure[],
  awaited: Expected,
): Promise<void> {
  const read = await readUnfinishedWithRelogin(run.holder, namesOf(failed), run.signal);
  if (read === 'aborted') return stop(run, failed);
  if ('failure' in read) {
    log().warn(
      `Unfinished could not be re-read before the FTP fallback (${read.failure.code}) — ${countOf(failed.length)} not sent`,
    );
    leaveNotSent(run, failed, 'unchecked');
    return fallbackThenWait(run, [], new Map(), awaited);
  }

  const { index } = read;
  // What was never posted is not ours there.
  const there = namesOf(failed.filter(({ name, posted }) => posted && index.has(name)));
  if (there.length > 0) {
    log().info(`found in Unfinished after a failed website upload — not sent again: ${there.join(', ')}`);
  }
  noteRead(run, index);
  noteArrived(run, there);
  for (const name of there) {
    run.summary.sent.push(name);
    emitFile(run.emit, name, 'uploaded');
  }
  const rest = failed.filter(({ name }) => !there.includes(name));
  return fallbackThenWait(run, rest, index, awaited);
}
