/* The portal binds a file and its CSV row to a card by name. With a namesake there or on its way, it may be the wrong one. */
import { isRecord } from '../../../../../common/json';
import { sleep } from '../../../../lib/waits';
import {
  acceptedFor,
  acceptedIds,
  markArrived,
  rememberedKeys,
  settle,
} from '../../../core/same-name/portal-session-memory';
import {
  mayHaveSlippedBy,
  planSameNameGuard,
  type SameNamePlan,
} from '../../../core/same-name/same-name-guard';
import type { SameNameRefusal } from '../../../core/same-name/same-name-guard-record';
import type { AwaitingRead } from '../../portal/awaiting-read';
import { type MediaType, namedRecords, uploadTimeOf } from '../../portal/media';
import type { SubmitGate } from '../submit-gate';
import { releasableOnAbsence, SHUTTER_AGENCY, shutterKeyOf } from './arrival-notes';

const SHUTTER_ACCEPTED_COPY_POLL_MS = 5000;
const SHUTTER_ACCEPTED_COPY_CHUNK_WAIT_MS = 60_000;

/** What the same-name checks of one run hand on to each other. */
export interface ShutterChunkRun {
  /** The records of each list when it was last read to its end. */
  lastWhole: Partial<Record<MediaType, AwaitingRead['records']>>;
  hasLoggedFields: boolean;
}

export interface GuardOptions {
  gate: Pick<SubmitGate, 'readAwaiting' | 'readNotSubmittedNames'>;
  mediaType: MediaType;
  names: readonly string[];
  sameNames: ShutterChunkRun;
  signal: AbortSignal;
  onLog(line: string): void;
}

type ChunkGuardResult =
  | { kind: 'aborted' }
  | {
      kind: 'checked';
      read: AwaitingRead;
      refused: Omit<SameNameRefusal, 'absPath'>[];
      cleanNames: string[];
      /** They go as well. */
      unchecked: string[];
    };

type Verdict = { kind: SameNameRefusal['kind'] | 'clean' } | { kind: 'unchecked'; reason: string };

interface Check extends GuardOptions {
  remembered: Set<string>;
  /** A name without one is still waiting. */
  verdicts: Map<string, Verdict>;
}

export async function guardShutterstockChunk(options: GuardOptions): Promise<ChunkGuardResult> {
  const { gate, mediaType, names, sameNames, signal, onLog } = options;
  // The user goes on at the portal during a run, so what an earlier chunk has read tells too little.
  let read = await gate.readAwaiting(mediaType);
  const list = { entries: entriesOf(read.records), pages: read.pages };
  const lastWhole = entriesOf(sameNames.lastWhole[mediaType]);
  if (read.complete && mayHaveSlippedBy(names, list, lastWhole, shutterKeyOf(mediaType)))
    read = await gate.readAwaiting(mediaType);
  if (signal.aborted) return { kind: 'aborted' };
  onLog(
    `Checked Shutterstock's Not submitted list (${mediaType}s) for same-name files: ${read.pages} page(s)`,
  );
  const line = !sameNames.hasLoggedFields && recordFieldsLine(read, mediaType);
  if (line) {
    onLog(line);
    sameNames.hasLoggedFields = true;
  }

  const { keys: remembered, expired } = rememberedKeys(SHUTTER_AGENCY);
  for (const name of expired) onLog(`${name} no longer treated as arriving`);
  if (read.complete) {
    releaseOnAbsence(mediaType, read, remembered);
    sameNames.lastWhole[mediaType] = read.records;
  }

  const check: Check = { ...options, remembered, verdicts: new Map() };
  const { verdicts } = check;
  const plan = planAgainst(check, names, read);
  for (const name of names) {
    const verdict = verdictOf(name, plan, read);
    const wasJustAccepted = acceptedFor(SHUTTER_AGENCY, name, shutterKeyOf(mediaType)).length > 0;
    if (verdict && (isRefusal(verdict.kind) || !wasJustAccepted)) verdicts.set(name, verdict);
  }
  if (verdicts.size < names.length) {
    read = await waitForAcceptedCopies(check, new Set(plan.lagging), read);
    if (signal.aborted) return { kind: 'aborted' };
  }

  const judged = names.map((name) => ({ name, ...(verdicts.get(name) as Verdict) }));
  const unchecked = judged.filter((file) => file.kind === 'unchecked');
  for (const reason of new Set(unchecked.map((file) => file.reason))) {
    const list = unchecked.flatMap((file) => (file.reason === reason ? file.name : [])).join(', ');
    onLog(
      `Could not check Shutterstock's Not submitted list for same-name files (${reason}) — uploading anyway: ${list}`,
    );
  }
  return {
    kind: 'checked',
    read,
    refused: judged.flatMap(({ name, kind }) => (isRefusal(kind) ? { name, kind } : [])),
    cleanNames: judged.flatMap(({ name, kind }) => (kind === 'clean' ? name : [])),
    unchecked: unchecked.map(({ name }) => name),
  };
}

/** Names the fields of a record, never a value. It shows in a user's log when the portal has changed them. */
function recordFieldsLine({ complete, records: [first] }: AwaitingRead, mediaType: MediaType): string | null {
  if (!complete || !isRecord(first)) return null;
  const readable = uploadTimeOf(first) === null ? 'found but not readable as a time' : 'found';
  const verdict = 'uploadedAt' in first ? readable : 'NOT found';
  return `Shutterstock's Not submitted list (${mediaType}s) record fields: ${Object.keys(first).join(', ')} — uploadedAt ${verdict}`;
}

function releaseOnAbsence(mediaType: MediaType, read: AwaitingRead, remembered: Set<string>): void {
  const listed = new Set(
    namedRecords(read.records).map((record) => shutterKeyOf(mediaType)(record.originalFilename)),
  );
  const released = [...remembered].filter(
    (key) => key.startsWith(`${mediaType}:`) && !listed.has(key) && releasableOnAbsence(key),
  );
  settle(SHUTTER_AGENCY, released, (key) => key);
  for (const key of released) remembered.delete(key);
}

/** An accepted card can stay on the portal's list and page for a while. Answers the last list that was read. */
async function waitForAcceptedCopies(
  check: Check,
  shown: Set<string>,
  firstRead: AwaitingRead,
): Promise<AwaitingRead> {
  const { gate, mediaType, names, verdicts, signal, onLog } = check;
  const keyOf = shutterKeyOf(mediaType);
  const waiting = () => names.filter((name) => !verdicts.has(name));
  const start = Date.now();
  const seconds = () => Math.round((Date.now() - start) / 1000);
  let read = firstRead;

  while (!signal.aborted) {
    const page = await gate.readNotSubmittedNames(mediaType);
    if (signal.aborted) break;
    const onPage = new Set(page.complete ? page.names.filter(Boolean).map((name) => keyOf(name)) : []);
    const plan = planAgainst(check, waiting(), read);
    for (const name of waiting()) {
      const verdict = verdictOf(name, plan, read);
      if (verdict && isRefusal(verdict.kind)) verdicts.set(name, verdict);
      else if (!verdict || onPage.has(keyOf(name))) shown.add(name);
      else {
        verdicts.set(name, verdict.kind === 'clean' && !page.complete ? uncheckedFor(page) : verdict);
        if (shown.has(name))
          onLog(`Waited ${seconds()} s for Shutterstock to take the accepted ${name} off its list`);
      }
    }

    const left = waiting();
    if (left.length === 0) break;
    const timeLeft = start + SHUTTER_ACCEPTED_COPY_CHUNK_WAIT_MS - Date.now();
    if (timeLeft <= 0) {
      onLog(`Shutterstock still shows the accepted ${left.join(', ')} after ${seconds()} s — not uploaded`);
      for (const name of left) verdicts.set(name, { kind: 'earlier-same-name-may-arrive' });
      break;
    }
    await sleep(Math.min(SHUTTER_ACCEPTED_COPY_POLL_MS, timeLeft), signal);
    read = await gate.readAwaiting(mediaType);
  }
  return read;
}

function planAgainst(
  { mediaType, remembered, sameNames }: Check,
  files: readonly string[],
  read: AwaitingRead,
): SameNamePlan {
  const plan = planSameNameGuard({
    files,
    listing: { entries: entriesOf(read.records), complete: read.complete },
    lastWhole: entriesOf(sameNames.lastWhole[mediaType]),
    remembered,
    accepted: acceptedIds(SHUTTER_AGENCY),
    keyOf: shutterKeyOf(mediaType),
  });
  markArrived(SHUTTER_AGENCY, plan.arrivedKeys, (key) => key);
  return plan;
}

function entriesOf(records: AwaitingRead['records'] = []) {
  return namedRecords(records).map(({ id, originalFilename }) => ({ id, originalName: originalFilename }));
}

/** Nothing for a name that is listed only as an accepted copy. */
function verdictOf(name: string, plan: SameNamePlan, read: AwaitingRead): Verdict | undefined {
  if (plan.onPortal.includes(name)) return { kind: 'same-name-on-portal' };
  if (plan.mayArrive.includes(name)) return { kind: 'earlier-same-name-may-arrive' };
  if (plan.unchecked.includes(name)) return uncheckedFor(read);
  return plan.proceed.includes(name) ? { kind: 'clean' } : undefined;
}

function uncheckedFor({ reason }: { complete: boolean; reason?: string }): Verdict {
  return { kind: 'unchecked', reason: reason ?? 'incomplete read' };
}

function isRefusal(kind: Verdict['kind']): kind is SameNameRefusal['kind'] {
  return kind !== 'clean' && kind !== 'unchecked';
}
