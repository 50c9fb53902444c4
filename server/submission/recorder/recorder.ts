/*
 * Keeps masked samples of what the agencies answer, so that a change of their portals can be seen. It must never
 * disturb a run: queueing cannot fail, and the work is done later, a stage for each turn of the event loop.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { localDay } from '../../../common/local-time';
import { isSensitiveKey } from '../../../common/settings-defaults';
import { errorText } from '../../lib/error-text';
import { maskText } from '../../lib/logger/mask';
import { getLogger } from '../../lib/logger/registry';
import { within } from '../../lib/waits';
import { getAllSettings } from '../../services/storage/settings';
import { agencyRecordingsDir, isAgencyRecordingOn } from './gate';
import { type AgencyRecorderRuntime, type AgencyReplyInput, processJob, type QueuedReply } from './recording';
import type { RecordedAgency } from './steps';
import { createFsRecordingStore, RECORDINGS_CAP_BYTES, RECORDINGS_RETENTION_DAYS } from './store';

const MAX_PENDING_RECORDINGS = 20;
const PAGE_READ_TIMEOUT_MS = 1000;
/** The user may turn a run's own window to them, and no masking knows an amount. */
const EARNINGS_PAGE = /\/earnings|accountmanagement/i;

const WARN_EVERY_MS = 60_000;

interface ReadablePage {
  content(): Promise<string>;
  url(): string;
}

interface RecorderState {
  queue: QueuedReply[];
  dropped: number;
  /** By error code. */
  warnedAt: Map<string, number>;
  prunedOn?: string;
  replaced: Partial<AgencyRecorderRuntime> | null;
  runtime?: AgencyRecorderRuntime;
}

let state = freshState(null);
let worker: Promise<void> | undefined;

export function recordAgencyReply(input: AgencyReplyInput): void {
  if (!isAgencyRecordingOn()) return;
  if (state.queue.length >= MAX_PENDING_RECORDINGS) {
    state.dropped++;
    return;
  }
  try {
    const { body } = input;
    const copy = typeof body === 'string' ? body : { code: body.code, message: String(body.message) };
    state.queue.push({ ...input, body: copy, at: runtime().now() });
    worker ??= drain();
  } catch {
    // Not recorded, then.
  }
}

/** To be awaited, so that the run's next click does not change the page under the read. Never fails. */
export async function recordAgencyPage(
  page: ReadablePage,
  { agency, step, variant = null }: { agency: RecordedAgency; step: string; variant?: string | null },
): Promise<void> {
  if (!isAgencyRecordingOn()) return;
  const body = await readPageBounded(page, runtime().pageReadTimeoutMs);
  const url = addressOf(page);
  if (body === null || EARNINGS_PAGE.test(url)) return;
  recordAgencyReply({ agency, step, variant, method: 'PAGE', url, status: null, finalUrl: url, body });
}

/** The page's HTML, or null when it does not come in time. */
async function readPageBounded(page: ReadablePage, timeoutMs: number): Promise<string | null> {
  try {
    const read = await within(timeoutMs, page.content());
    return read.outcome === 'done' && typeof read.value === 'string' ? withoutCredentials(read.value) : null;
  } catch {
    return null;
  }
}

/** Adobe's pages may hold the login for its SFTP. */
function withoutCredentials(html: string): string {
  const secrets = getAllSettings().filter(({ key, value }) => isSensitiveKey(key) && value);
  return secrets.reduce((rest, { value }) => rest.replaceAll(value, ''), html);
}

export function agencyRecorderStats(): { pending: number; dropped: number } {
  return { pending: state.queue.length, dropped: state.dropped };
}

export async function agencyRecorderIdle(): Promise<void> {
  while (worker) await worker;
}

/** Replaces parts of what the recorder works with, and forgets all that it has queued and counted. */
export function configureAgencyRecorder(parts: Partial<AgencyRecorderRuntime> | null): void {
  state = freshState(parts);
}

async function drain(): Promise<void> {
  await nextTurn();
  while (state.queue.length > 0) {
    const reply = state.queue.shift() as QueuedReply;
    await processJob(reply, runtime(), () => pruneOnceADay(reply.agency)).catch((error: unknown) =>
      warn(reply.agency, 'recording', error),
    );
  }
  worker = undefined;
}

async function pruneOnceADay(agency: RecordedAgency): Promise<void> {
  const now = runtime().now();
  if (state.prunedOn === localDay(now)) return;
  state.prunedOn = localDay(now);
  try {
    await runtime().store.prune({
      maxAgeDays: RECORDINGS_RETENTION_DAYS,
      capBytes: RECORDINGS_CAP_BYTES,
      now,
    });
  } catch (error) {
    warn(agency, 'prune', error);
  }
}

/** A full disk fails every reply alike, and is worth one line a minute. */
function warn(agency: RecordedAgency, stage: 'recording' | 'prune', error: unknown): void {
  try {
    const { now, log } = runtime();
    const { code: given, name } = (error ?? {}) as { code?: unknown; name?: string };
    const code = (typeof given === 'string' && given) || name || 'error';
    const time = now().getTime();
    if (time - (state.warnedAt.get(code) ?? -Infinity) < WARN_EVERY_MS) return;
    state.warnedAt.set(code, time);
    log.warn(agency, maskText(`agency recorder: ${stage} failed (${code}): ${errorText(error)}`));
  } catch {
    // There is nobody left to tell.
  }
}

function addressOf(page: ReadablePage): string {
  try {
    return page.url();
  } catch {
    return '';
  }
}

function freshState(replaced: RecorderState['replaced']): RecorderState {
  return { queue: [], dropped: 0, warnedAt: new Map(), replaced };
}

function runtime(): AgencyRecorderRuntime {
  const context = { op: 'agency-recorder' };
  state.runtime ??= {
    store: createFsRecordingStore({ root: agencyRecordingsDir() }),
    now: () => new Date(),
    log: {
      warn: (agency, message) => getLogger(agency).warn(message, context),
      debug: (agency, message) => getLogger(agency).debug(message, context),
    },
    pageReadTimeoutMs: PAGE_READ_TIMEOUT_MS,
    ...state.replaced,
  };
  return state.runtime;
}
