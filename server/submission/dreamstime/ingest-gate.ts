import type { DreamstimeGateStatus } from '../../../common/agencies/deliveries/dreamstime';
import { sleep } from '../../lib/waits';
import { createLine } from '../transfer/ftp/ftp-line';
import type { FtpConnect } from '../transfer/ftp/ftp-session';
import { classifyFtpError, ftpMessage } from '../transfer/transfer-error-kinds';
import { DREAMSTIME_POLL_MS, log } from './connection';
import { dreamstimeTargetDir, filesIn, namesFor, type TargetDir } from './folders';

/** About four times the slowest ingest that was measured, 147 s. */
const DREAMSTIME_INGEST_TIMEOUT_MS = 600_000;
/** The fastest that was measured took 105 s. */
const DREAMSTIME_MIN_PLAUSIBLE_INGEST_MS = 100_000;
const DREAMSTIME_MAX_FAILED_POLLS = 3;

export interface IngestProgress {
  remaining: number;
  total: number;
  elapsedSec: number;
}

interface GateOptions {
  connect: FtpConnect;
  signal: AbortSignal;
  transferredAt?: ReadonlyMap<string, number>;
  onProgress?(progress: IngestProgress): void;
}

interface GateResult {
  status: DreamstimeGateStatus;
  /** In the order in which they were confirmed. */
  ingested: string[];
  pending: string[];
  error?: string;
  reason?: 'login-refused';
}

/**
 * Waits until Dreamstime has taken the files in. That takes two listings in a row without the name: one that was
 * cut short still holds the markers, which sort first, and omits files that are there.
 */
export async function waitForIngest(names: readonly string[], options: GateOptions): Promise<GateResult> {
  const { signal } = options;
  const dirs = new Set(names.map(targetDirOf));
  const ownNames = new Set(names);
  const pending = new Set(names);
  const absentOnce = new Set<string>();
  const ingested: string[] = [];
  const line = createLine(options.connect);
  const end = (status: DreamstimeGateStatus) => ({ status, ingested, pending: [...pending] });

  async function poll(): Promise<void> {
    for (const dir of dirs) {
      const awaited = namesFor(dir, pending);
      if (awaited.length === 0) continue;
      const listed = await filesIn(await line.client(), dir, ownNames);
      for (const name of awaited) {
        if (listed.has(name)) absentOnce.delete(name);
        else if (absentOnce.has(name)) {
          pending.delete(name);
          ingested.push(name);
        } else {
          absentOnce.add(name);
          warnIfTooFast(name, options.transferredAt?.get(name));
        }
      }
    }
  }

  if (names.length === 0) return end('ingested');
  const start = Date.now();
  let failedPolls = 0;
  let error = '';
  try {
    while (!signal.aborted) {
      try {
        await poll();
        failedPolls = 0;
      } catch (failure) {
        line.close();
        error = ftpMessage(failure);
        if (classifyFtpError(failure) === 'login-refused') {
          log().warn(`ingest gate: Dreamstime refused the login — ${error}`);
          return { ...end('error'), error, reason: 'login-refused' };
        }
        log().warn(`ingest poll failed (${++failedPolls} of ${DREAMSTIME_MAX_FAILED_POLLS}): ${error}`);
      }
      if (signal.aborted) break;
      if (pending.size === 0) return end('ingested');

      const elapsed = Date.now() - start;
      const elapsedSec = Math.floor(elapsed / 1000);
      options.onProgress?.({ remaining: pending.size, total: names.length, elapsedSec });
      if (failedPolls >= DREAMSTIME_MAX_FAILED_POLLS) return { ...end('error'), error };
      if (elapsed >= DREAMSTIME_INGEST_TIMEOUT_MS) return end('timeout');
      await sleep(Math.min(DREAMSTIME_POLL_MS, DREAMSTIME_INGEST_TIMEOUT_MS - elapsed), signal);
    }
    return end('aborted');
  } finally {
    line.close();
  }
}

function targetDirOf(name: string): TargetDir {
  const dir = dreamstimeTargetDir(name);
  if (!dir) throw new Error(`waitForIngest: Dreamstime does not take ${name} over FTP`);
  return dir;
}

function warnIfTooFast(name: string, transferredAt = -Infinity): void {
  const took = Date.now() - transferredAt;
  if (took >= DREAMSTIME_MIN_PLAUSIBLE_INGEST_MS) return;
  const seconds = Math.round(took / 1000);
  log().warn(`${name} left its folder ${seconds} s after its transfer — faster than any measured ingest`);
}
