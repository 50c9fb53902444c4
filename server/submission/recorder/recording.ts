/* From one reply to its file. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isDebugLogsEnabled } from '../../lib/logger/debug-log';
import { maskJson, maskText } from '../../lib/logger/mask';
import { type FinishedReply, finishReply, requestPath, stripAndShape, timed, tryParseJson } from './sanitize';
import type { FtpErrorBody, ReplyKind, ReplyShape } from './shape';
import { keepsWholePage, type RecordedAgency, resolveVariant, routeOf } from './steps';
import type { RecordingStore } from './store';
import { cvoVersion } from './version';

/** For a step that only the reply itself can tell. Null records nothing. */
export type StepChooser = (reply: {
  method: string;
  path: string;
  status: number | null;
  text: string;
  json?: unknown;
}) => string | null;

export interface AgencyReplyInput {
  agency: RecordedAgency;
  step: string | StepChooser;
  variant?: string | null;
  /** That of HTTP, or "PAGE", or "FTPS". */
  method: string;
  url: string;
  status: number | null;
  finalUrl?: string;
  body: string | FtpErrorBody;
}

export type QueuedReply = AgencyReplyInput & { at: Date };

export interface AgencyRecording {
  format: 'cvo-agency-recording/1';
  agency: RecordedAgency;
  step: string;
  variant: string | null;
  source: 'submission';
  cvoVersion: string;
  recordedAt: string;
  request: { method: string } & FinishedReply['request'];
  status: number | null;
  bodyKind: ReplyKind;
  body: unknown;
  truncated: FinishedReply['truncated'];
  shape: ReplyShape;
}

export interface AgencyRecorderRuntime {
  store: RecordingStore;
  now(): Date;
  log: Record<'warn' | 'debug', (agency: RecordedAgency, message: string) => void>;
  pageReadTimeoutMs: number;
}

const SIGNATURE_CHARACTERS = 8192;

/** Writes the reply, unless its structure is on record already. */
export async function processJob(
  reply: QueuedReply,
  runtime: AgencyRecorderRuntime,
  pruneIfDue: () => Promise<void>,
): Promise<void> {
  const { agency, method, url, status, body } = reply;
  const text = typeof body === 'string' ? body : '';
  const parsed = typeof body === 'string' ? tryParseJson(body) : undefined;
  const step =
    typeof reply.step === 'string'
      ? reply.step
      : reply.step({ method, path: requestPath(url), status, text, json: parsed?.value });
  const route = step ? routeOf(agency, step) : undefined;
  if (!step || !route) return;

  const variant = resolveVariant({ ...reply, step, text });
  const input = { expected: route.kind, body, url, keepWholePage: keepsWholePage(agency, step), parsed };
  const { stripped, shape, timings } = await stripAndShape(input);
  // First, so that a structure whose recording has just expired is recorded again.
  await pruneIfDue();
  if (await runtime.store.has(agency, step, variant, shape.hash)) return;

  const [finished, mask] = timed(() => finishReply(stripped, input, { maskText, maskJson }));
  await nextTurn();
  const recording: AgencyRecording = {
    format: 'cvo-agency-recording/1',
    agency,
    step,
    variant,
    source: 'submission',
    cvoVersion: cvoVersion(),
    recordedAt: reply.at.toISOString(),
    request: { method, ...finished.request },
    status,
    bodyKind: stripped.kind,
    body: finished.body,
    truncated: finished.truncated,
    shape: { hash: shape.hash, signature: storedSignature(shape.signature) },
  };
  const start = performance.now();
  await runtime.store.write(recording, JSON.stringify(recording, null, 2));

  if (!isDebugLogsEnabled()) return;
  const stages = Object.entries({ ...timings, mask, write: performance.now() - start });
  runtime.log.debug(
    agency,
    `step=${step} ${stages.map(([stage, ms]) => `${stage}=${ms.toFixed(1)}ms`).join(' ')}`,
  );
}

/** A signature can hold text, keys and ids of the reply, so it is cut at a delimiter and masked like the body. */
function storedSignature(signature: string): string {
  let kept = signature;
  if (signature.length > SIGNATURE_CHARACTERS) {
    const head = signature.slice(0, SIGNATURE_CHARACTERS);
    kept = head.slice(0, Math.max(...[...' \n,[]{}()'].map((delimiter) => head.lastIndexOf(delimiter))) + 1);
  }
  // The digits of an address or token have become "#", at which the masker would take it to have ended.
  const masked = maskText(kept.replaceAll('#', '0'));
  return restoreDigitMarks(masked, kept).slice(0, SIGNATURE_CHARACTERS);
}

/** Signatures of JSON and FTP have digits of their own, so only the words that were masked may stay changed. */
function restoreDigitMarks(masked: string, original: string): string {
  const word = /[\w#-]+/g;
  const marked = new Map((original.match(word) ?? []).map((found) => [found.replaceAll('#', '0'), found]));
  return masked.replace(word, (found) => marked.get(found) ?? found);
}
