import { basename } from 'node:path';
import type { DreamstimeCsvStatus } from '../../../common/agencies/deliveries/dreamstime';
import { sleep } from '../../lib/waits';
import { createLine } from '../transfer/ftp/ftp-line';
import { type FtpConnect, putFtpFile } from '../transfer/ftp/ftp-session';
import { ftpMessage } from '../transfer/transfer-error-kinds';
import { DREAMSTIME_POLL_MS, log } from './connection';
import { filesIn, removeIgnoringNotFound } from './folders';

const DREAMSTIME_CSV_WINDOW_MS = 60_000;
const DREAMSTIME_CSV_MAX_ATTEMPTS = 3;

interface CsvDeliveryOptions {
  connect: FtpConnect;
  signal: AbortSignal;
  /** The run's media, which are no markers. */
  ownNames: ReadonlySet<string>;
  onAttempt(attempt: number, max: number): void;
}

interface CsvDelivery {
  status: DreamstimeCsvStatus;
  attempts: number;
  error?: string;
}

/** Puts a CSV into "/" and watches until Dreamstime has picked it up. Never rejects. */
export async function deliverCsv(localPath: string, options: CsvDeliveryOptions): Promise<CsvDelivery> {
  const { signal } = options;
  const name = basename(localPath);
  const line = createLine(options.connect, '/');
  let hasLanded = false;

  const isThere = async () => (await filesIn(await line.client(), '/', options.ownNames)).has(name);
  const remove = async () => removeIgnoringNotFound(await line.client(), `/${name}`);

  async function putAndWatch(): Promise<'delivered' | 'stuck' | 'stopped'> {
    // Dreamstime does not overwrite.
    if (await isThere()) await remove();
    hasLanded = false;
    if (signal.aborted) return 'stopped';
    await putFtpFile(await line.client(), localPath, name);
    hasLanded = true;
    const deadline = Date.now() + DREAMSTIME_CSV_WINDOW_MS;
    while (Date.now() < deadline) {
      await sleep(Math.min(DREAMSTIME_POLL_MS, deadline - Date.now()), signal);
      if (signal.aborted) return 'stopped';
      if (!(await isThere())) return 'delivered';
    }
    return 'stuck';
  }

  function stopped(attempts: number): CsvDelivery {
    if (!hasLanded) return { status: 'aborted', attempts };
    log().warn(
      `${name} was put in / but the run was stopped before Dreamstime picked it up — it may still be in /`,
    );
    return { status: 'sent-unconfirmed', attempts };
  }

  let wasStuck = false;
  let error = '';
  try {
    for (let attempt = 1; attempt <= DREAMSTIME_CSV_MAX_ATTEMPTS; attempt++) {
      if (signal.aborted) return stopped(attempt - 1);
      options.onAttempt(attempt, DREAMSTIME_CSV_MAX_ATTEMPTS);
      try {
        const end = await putAndWatch();
        if (end === 'stopped') return stopped(attempt);
        if (end === 'delivered') return { status: end, attempts: attempt };
        wasStuck = true;
        const seconds = DREAMSTIME_CSV_WINDOW_MS / 1000;
        log().warn(
          `${name} still in / ${seconds} s after attempt ${attempt} of ${DREAMSTIME_CSV_MAX_ATTEMPTS}`,
        );
      } catch (failure) {
        line.close();
        error = ftpMessage(failure);
        log().warn(`CSV attempt ${attempt} of ${DREAMSTIME_CSV_MAX_ATTEMPTS} failed for ${name}: ${error}`);
        // Or a passing refusal would use up all attempts within a second.
        if (attempt < DREAMSTIME_CSV_MAX_ATTEMPTS) await sleep(DREAMSTIME_POLL_MS, signal);
      }
    }
    // A copy that is left there would never be applied.
    await remove().catch((failure) =>
      log().warn(`could not remove the leftover ${name} from /: ${ftpMessage(failure)}`),
    );
    if (wasStuck) return { status: 'stuck', attempts: DREAMSTIME_CSV_MAX_ATTEMPTS };
    return { status: 'error', attempts: DREAMSTIME_CSV_MAX_ATTEMPTS, error: error || 'unknown error' };
  } finally {
    line.close();
  }
}
