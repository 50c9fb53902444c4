/* The stations of one chunk on the request path: clearance, readiness, list, save, verify, submit, placement. */
import { ADOBE_LIMIT_MESSAGE, ADOBE_PAYMENT_MESSAGE } from '../../../../../common/agencies/adobe';
import { sleep } from '../../../../lib/waits';
import type { AdobeApiFile, BatchInfo } from '../../portal/batch-info';
import type { BatchReporters } from '../../portal/batch-result';
import { resolveAdobeContentTypeFlags } from '../../portal/content-flags';
import { buildContentSubmitUrl, buildIndexationSaveUrl } from '../../portal/requests/addresses';
import type { WriteStation } from '../../portal/requests/answers';
import type { AdobeBatchExecutor } from '../../portal/requests/executor';
import { readAdobeUploadsForBatch } from '../../portal/requests/lists';
import { logApi } from '../../portal/requests/log';
import type { AdobeReadinessOutcome } from '../../portal/requests/readiness';
import { type AdobeReadFailure, describeAdobeReadFailure } from '../../portal/requests/request';
import {
  type AdobeSaveEntry,
  buildAdobeSavePayload,
  buildAdobeSubmitBody,
  type IdentifiedFile,
} from '../../portal/requests/save-payload';
import { compareAdobeSavedFlags, describeAdobeMismatches } from '../../portal/requests/saved-flags';
import { describeAdobeWriteFailure, runAdobeWriteStation } from '../../portal/requests/write-station';
import { type FlowContext, placeSentFiles } from './placement';
import { type AdobeFlowReport, emptyAdobeFlowReport } from './report';

const ADOBE_VERIFY_ATTEMPTS = 15;
const ADOBE_VERIFY_SETTLE_MS = 2000;

const NAMED_BY_PORTAL = 'Adobe reported these files in its own error list';
const NOT_VERIFIED = "Adobe's saved values for these files do not match what was sent";

type Ending =
  | { kind: 'completed' | 'session-lost' | 'aborted' | 'limit' | 'payment' }
  | { kind: 'fallback'; reason: string }
  /** No saved file showed the values that were sent. */
  | { kind: 'unverified'; message: string };

type AdobeApiFlowOutcome = Ending & { report: AdobeFlowReport };

interface FlowOptions {
  exec: AdobeBatchExecutor;
  readiness: AdobeReadinessOutcome;
  files: readonly AdobeApiFile[];
  batch: Pick<BatchInfo, 'contentType' | 'hasVideo' | 'illustration'>;
  acceptedIds?: ReadonlySet<string>;
  sentAgain?: ReadonlySet<string>;
  signal?: AbortSignal;
  onStep?(message: string): void;
  onListed?: BatchReporters['onListed'];
  onShared?: BatchReporters['onShared'];
  onSending?: BatchReporters['onSending'];
}

type Flow = FlowOptions & FlowContext;

/** Never throws for anything that the portal does. After a stop the executor answers every request "aborted". */
export async function runAdobeApiFlow(options: FlowOptions): Promise<AdobeApiFlowOutcome> {
  const report = emptyAdobeFlowReport();
  const note = (line: string) => {
    logApi(line);
    options.onStep?.(line);
  };
  const ending = await passStations({ ...options, report, note });
  if (ending.kind === 'fallback') note(`falling back to the page-driven path: ${ending.reason}`);
  return { ...ending, report };
}

async function passStations(flow: Flow): Promise<Ending> {
  const clearance = await flow.exec.ensureCleared();
  if (clearance.kind !== 'cleared') return afterFailedRead(clearance);
  const unready = checkReadiness(flow);
  if (unready) return unready;
  const payload = await identify(flow);
  if (!Array.isArray(payload)) return payload;
  const saved = await save(flow, payload);
  if (!Array.isArray(saved)) return saved;
  const verified = await verify(flow, saved);
  return Array.isArray(verified) ? submit(flow, verified) : verified;
}

function checkReadiness({ readiness, report, note }: Flow): Ending | null {
  if (!('missing' in readiness)) return afterFailedRead(readiness);
  if (readiness.kind === 'ready') return null;
  report.notIngested = readiness.missing;
  note(`${readiness.missing.length} delivered file(s) are not listed by Adobe yet`);
  return readiness.present.length > 0
    ? null
    : fallback('Adobe listed none of the files this batch delivered');
}

async function identify(flow: Flow): Promise<AdobeSaveEntry[] | Ending> {
  const { exec, files, batch, acceptedIds, sentAgain, report, note } = flow;
  // Not only until each name was seen: the user may have uploaded a namesake since.
  const listing = await readAdobeUploadsForBatch(exec, namesOf(files), () => null);
  if (listing.kind !== 'ok') return afterFailedRead(listing);
  const { payload, matched, unmatched, surplus, shared, missingReleases } = buildAdobeSavePayload({
    listResponse: listing.body,
    files,
    contentType: batch.contentType,
    hasVideo: batch.hasVideo,
    batchIllustration: batch.illustration,
    acceptedIds,
    sentAgain,
  });
  Object.assign(report, { identified: matched, unmatched, surplus, shared });
  flow.onListed?.(idsOf(matched));
  if (shared.length > 0) flow.onShared?.(shared);
  for (const name of unmatched) note(`${name}: no entry in Adobe's pending-upload listing`);
  for (const { deliveredName, titles } of missingReleases) {
    const listed = titles.map((title) => `"${title}"`).join(', ');
    const reason = `Adobe lists no release titled ${listed} — the file waits there: add its release and submit it there`;
    report.failed.push({ deliveredName, reason, isLeftThere: true });
  }
  if (payload.length > 0) return payload;
  if (shared.length === files.length) return { kind: 'completed' };
  return fallback("no delivered file matched an entry in Adobe's pending-upload listing");
}

async function save(flow: Flow, entries: AdobeSaveEntry[]): Promise<IdentifiedFile[] | Ending> {
  const { exec, report, note } = flow;
  const outcome = await runAdobeWriteStation({
    exec,
    url: buildIndexationSaveUrl(),
    station: 'save',
    entries,
  });
  if (outcome.kind === 'aborted' || outcome.kind === 'session-lost') return { kind: outcome.kind };
  // Nothing is submitted on a write of unknown outcome. The page path writes the whole record anew.
  if (outcome.kind !== 'done') return fallback(describeAdobeWriteFailure(outcome));
  recordFailedIds(flow, outcome.failedIds, 'save');
  const failed = new Set(namesOf(report.failed));
  const survivors = report.identified.filter(({ deliveredName }) => !failed.has(deliveredName));
  if (survivors.length > 0) return survivors;
  note('every file in this batch has failed; nothing was sent for moderation');
  return { kind: 'completed' };
}

/** The list shows a save only after a while. */
async function verify(flow: Flow, saved: IdentifiedFile[]): Promise<IdentifiedFile[] | Ending> {
  const { exec, batch, report, note, signal } = flow;
  const flags = resolveAdobeContentTypeFlags(batch.contentType, batch.hasVideo);
  const sent = saved.map((file) => ({ ...file, ...flags }));
  for (let attempt = 1; ; attempt++) {
    const listing = await readAdobeUploadsForBatch(exec, namesOf(saved));
    if (listing.kind !== 'ok') return afterFailedRead(listing);
    const mismatches = compareAdobeSavedFlags(listing.body, sent);
    if (mismatches.length === 0) return saved;
    if (attempt < ADOBE_VERIFY_ATTEMPTS) {
      logApi(`verify attempt ${attempt}: ${mismatches.length} field(s) not settled yet, re-reading`);
      await sleep(ADOBE_VERIFY_SETTLE_MS, signal);
      continue;
    }

    const message = describeAdobeMismatches(mismatches);
    note(message);
    const wrong = new Set(namesOf(mismatches));
    const verified = saved.filter(({ deliveredName }) => !wrong.has(deliveredName));
    if (verified.length === 0) return { kind: 'unverified', message };
    for (const deliveredName of wrong) report.failed.push({ deliveredName, reason: NOT_VERIFIED });
    note(
      `${verified.length} of ${saved.length} verified and will be submitted; ${wrong.size} did not and are reported as failed`,
    );
    return verified;
  }
}

async function submit(flow: Flow, files: IdentifiedFile[]): Promise<Ending> {
  if (flow.signal?.aborted) return { kind: 'aborted' };
  flow.onSending?.(idsOf(files));
  const outcome = await runAdobeWriteStation({
    exec: flow.exec,
    url: buildContentSubmitUrl(),
    station: 'submit',
    entries: files,
    bodyOf: buildAdobeSubmitBody,
  });
  switch (outcome.kind) {
    case 'aborted':
    case 'session-lost':
      return { kind: outcome.kind };
    case 'limit':
    case 'payment': {
      const message = outcome.kind === 'limit' ? ADOBE_LIMIT_MESSAGE : ADOBE_PAYMENT_MESSAGE;
      flow.note(`${message} (Adobe code ${outcome.code})`);
      // The files of the first pass may be just what used up the limit.
      const accepted = files.filter(({ id }) => outcome.successIds.includes(id));
      if (accepted.length > 0) await placeSentFiles(flow, accepted);
      return { kind: outcome.kind };
    }
    case 'done': {
      recordFailedIds(flow, outcome.failedIds, 'submit');
      const sent = files.filter(({ id }) => !outcome.failedIds.includes(id));
      await placeSentFiles(flow, sent);
      return { kind: 'completed' };
    }
    default:
      // Only the answer may have been lost.
      await placeSentFiles(flow, files);
      if (flow.report.confirmed.size < files.length) return fallback(describeAdobeWriteFailure(outcome));
      return { kind: 'completed' };
  }
}

function recordFailedIds({ report, note }: Flow, ids: readonly number[], station: WriteStation): void {
  for (const id of new Set(ids)) {
    const file = report.identified.find((identified) => identified.id === id);
    if (file) report.failed.push({ deliveredName: file.deliveredName, reason: NAMED_BY_PORTAL });
    else note(`Adobe reported a ${station} error for id ${id}, which this batch did not send`);
  }
}

function afterFailedRead(failure: AdobeReadFailure): Ending {
  if (failure.kind === 'aborted' || failure.kind === 'session-lost') return { kind: failure.kind };
  return fallback(describeAdobeReadFailure(failure));
}

function fallback(reason: string): Ending {
  return { kind: 'fallback', reason };
}

function idsOf(files: readonly IdentifiedFile[]): Map<string, string> {
  return new Map(files.map(({ deliveredName, id }) => [deliveredName, String(id)]));
}

export function namesOf(files: readonly { deliveredName: string }[]): string[] {
  return files.map(({ deliveredName }) => deliveredName);
}
