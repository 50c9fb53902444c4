/*
 * Between a submit and its confirmation a stop, a lost session or the end of the program can come. So each file is
 * stored as "uploaded", with its id, before the submit leaves, and the portal is asked about that id before the
 * file may go out again. One whose id the page did not tell cannot be asked about, and waits for the user.
 * The user may submit as well, so a file is stored as soon as the portal lists it.
 */

import { randomUUID } from 'node:crypto';
import { AGENCIES } from '../../../../common/agencies/agencies';
import { errorText } from '../../../lib/error-text';
import { pathKey } from '../../../lib/path-key';
import { inTurns } from '../../../lib/turns/in-turns';
import { sleep, within } from '../../../lib/waits';
import {
  adobeStoreRead,
  clearStatus,
  commitBatch,
  setFileIds,
  setStatus,
} from '../../../services/status-controller';
import { getDb } from '../../../services/storage/database';
import { listFileNotes, noteBeforeSubmit } from '../../../services/storage/file-notes';
import { placeNow } from '../../../services/storage/moved-files';
import { forgetUnfinished } from '../../../services/storage/unfinished-work';
import { recordChunk } from '../../core/chunk-record';
import { countOf, emitBrowser, emitFile, listNames } from '../../core/run-voice';
import { transitFinder, transitsTo } from '../../core/same-name/in-transit';
import { recordAccepted, settle } from '../../core/same-name/portal-session-memory';
import { sameNameKey } from '../../core/same-name/same-name-guard';
import { recordSameNameRefusals, type SameNameRefusal } from '../../core/same-name/same-name-guard-record';
import type { MatchResult, PageUpload } from '../portal/batch-result';
import { readShownUploads } from '../portal/page/uploads-page';
import { classifyAdobeHistory, fetchAdobeContentHistories } from '../readers/content-history';
import { type AdobeRun, log, type PlannedChunk } from './context';

const UNCONFIRMED = 'uploaded';
/** Tells a send without an id from the rows of older versions, in which "uploaded" meant only that. */
const WITHOUT_ID = 'adobe-submit';
const LOOKUP_CONCURRENCY = 4;
/** Each portion has its time: a run with Auto Submit off may have left thousands. */
const LOOKUP_PORTION = 100;
const LOOKUP_MS = 120_000;
/** A submit that was under way at the stop may still be carried out. */
const READ_BACK_LOOKS = 3;
const READ_BACK_PAUSE_MS = 2000;

type WaitReason = Pick<SameNameRefusal, 'kind' | 'detail'>;

const NO_ANSWER: WaitReason = {
  kind: 'metadata-excluded',
  detail:
    'An earlier run uploaded this file, and Adobe does not say what became of it. It was not sent again: try later, or look on Adobe, under the name that it had then. If it still waits there, submit it first, then use Mark as Submitted in CVO. If it is not there at all, clear its status.',
};

export interface OpenSend {
  name: string;
  path: string;
  id?: string;
}

type KnownSend = Required<OpenSend>;

type Fate = 'taken' | 'pending' | 'gone' | 'unknown';

/**
 * What was sent is remembered in four places. What became of a file is asked by the id that stands with its status
 * "uploaded"; the notes made here tell that there is none. `in-transit.ts` tells which files have left that nobody has
 * seen at the portal, and `portal-session-memory.ts` which names may still turn up there and which ids it has accepted.
 *
 * `place` gives the path of this moment.
 */
export function noteSends(sends: readonly OpenSend[], place: (path: string) => string = placeOf): void {
  if (sends.length === 0) return;
  const placed = sends.map((send) => ({ ...send, path: place(send.path) }));
  getDb().transaction(() => {
    setStatus('adobe', pathsOf(placed), UNCONFIRMED);
    setFileIds('adobe', idEntriesOf(placed));
    noteBeforeSubmit(
      WITHOUT_ID,
      // Not under its path, which the next file may have when this one was renamed.
      placed.flatMap(({ path, id }) => (id ? [] : { id: randomUUID(), note: { absPath: path } })),
    );
  })();
}

/** For copies that the portal no longer has. */
export function withdrawSends(sends: readonly OpenSend[]): void {
  if (sends.length > 0) clearStatus('adobe', pathsOf(sends).map(placeOf));
}

/** After a stop: those of the sends that the portal has taken. */
export async function readBack(run: AdobeRun, sends: readonly OpenSend[]): Promise<MatchResult> {
  const fileIdMap = new Map<string, string>();
  let open: readonly OpenSend[] = sends.filter(hasId);
  for (let look = 0; look < READ_BACK_LOOKS && open.length > 0; look++) {
    if (look > 0 && (await sleep(READ_BACK_PAUSE_MS, run.session.gone)) === 'stopped') break;
    const fates = await askFates(run, open);
    for (const { name, id } of fates.taken) fileIdMap.set(name, id);
    open = [...fates.pending, ...fates.unknown];
  }
  return { filenames: [...fileIdMap.keys()], fileIdMap, imagesSubmitted: fileIdMap.size };
}

/** The plan without the files that an earlier run got into review, or may have. Null after a stop. */
export async function settleEarlierSends(
  run: AdobeRun,
  plan: readonly PlannedChunk[],
  force: boolean,
): Promise<PlannedChunk[] | null> {
  const metas = plan.flatMap((chunk) => chunk.metas);
  const stored = adobeStoreRead.getStatusForFiles(metas.map(({ absPath }) => placeOf(absPath)));
  const withoutId = openWithoutId();
  const sends = metas.flatMap(({ file: name, absPath: path }) => {
    const row = stored.get(placeOf(path));
    const isOpen = row?.status === UNCONFIRMED && (row.fileId || withoutId.has(pathKey(placeOf(path))));
    return isOpen ? { name, path, id: row.fileId } : [];
  });
  if (sends.length === 0) return [...plan];

  emitBrowser(run.emit, `Asking Adobe about ${countOf(sends.length)} that an earlier run uploaded…`);
  const { taken, pending, gone, unknown } = await askFates(run, sends);
  const shown = pending.length > 0 ? await readShownUploads(run.session.page).catch(() => null) : null;
  if (run.signal.aborted) return null;
  recordTaken(run, plan, taken);
  withdrawSends(gone);
  // Not a namesake's that is on its way.
  const transitOf = transitFinder(transitsTo('adobe'));
  settle(
    'adobe',
    [...taken, ...gone].flatMap(({ path }) => transitOf(placeOf(path))?.name ?? []),
  );
  if (force) return [...plan];

  for (const { name } of taken)
    emitFile(run.emit, name, 'skipped', { error: 'Already submitted', sentBefore: true });
  run.summary.totalFiles -= taken.length;
  run.summary.skipped += taken.length;
  const reasons = new Map<string, WaitReason>([
    ...pending.map((send) => [send.path, whyItWaits(send, shown)] as const),
    ...unknown.map(({ path }) => [path, NO_ANSWER] as const),
  ]);
  for (const chunk of plan) refuse(run, chunk, reasons);
  const leftOut = new Set([...pathsOf(taken), ...reasons.keys()]);
  return plan
    .map((chunk) => ({ ...chunk, metas: chunk.metas.filter(({ absPath }) => !leftOut.has(absPath)) }))
    .filter((chunk) => chunk.metas.length > 0);
}

/** The path keys of those that nobody has confirmed or cleared since. */
function openWithoutId(): Set<string> {
  const keys = new Set<string>();
  for (const { id, note } of listFileNotes<{ absPath: string }>(WITHOUT_ID)) {
    const { absPath } = note;
    if (adobeStoreRead.getStatusForFiles([absPath]).get(absPath)?.status === UNCONFIRMED)
      keys.add(pathKey(absPath));
    else forgetUnfinished(WITHOUT_ID, id);
  }
  return keys;
}

function recordTaken(run: AdobeRun, plan: readonly PlannedChunk[], taken: readonly KnownSend[]): void {
  if (taken.length === 0) return;
  const names = listNames(taken.map(({ name }) => name));
  emitBrowser(run.emit, `Adobe took ${countOf(taken.length)} in an earlier run: ${names}`);
  recordAccepted('adobe', taken);
  const filePaths = pathsOf(taken);
  commitBatch({ agency: 'adobe', filePaths, status: 'submitted', fileIdEntries: idEntriesOf(taken) });
  for (const path of filePaths) run.submittedBefore.add(path);
  for (const { contentType, metas } of plan) {
    const files = metas.map(({ absPath }) => absPath).filter((path) => filePaths.includes(path));
    if (files.length === 0) continue;
    recordChunk(run, {
      batch_type: contentType,
      files,
      submitted: files.length,
      failed: 0,
      skipped: 0,
      duration_ms: 0,
      started_at: new Date().toISOString(),
    });
  }
}

/** The user may have renamed it since, and would look there for a name that he does not find. */
function whyItWaits({ name, id }: KnownSend, shown: readonly PageUpload[] | null): WaitReason {
  const nameThere = shown?.find((upload) => upload.id === id)?.originalName ?? name;
  if (sameNameKey(nameThere) === sameNameKey(name)) return { kind: 'same-name-on-portal' };
  const detail = `It waits unsubmitted on Adobe Stock as ${nameThere}. Submit or delete it there.`;
  return { kind: 'metadata-excluded', detail };
}

/** The same-name check cannot always read the portal's list, and would let them go. */
function refuse(
  run: AdobeRun,
  { contentType, metas }: PlannedChunk,
  reasons: ReadonlyMap<string, WaitReason>,
): void {
  const refused = metas.flatMap(({ file: name, absPath }) => {
    const reason = reasons.get(absPath);
    return reason ? { name, absPath, ...reason } : [];
  });
  const startedAt = new Date().toISOString();
  recordSameNameRefusals({
    ...run,
    refused,
    agencyName: AGENCIES.adobe.name,
    batchType: contentType,
    startedAt,
  });
}

/** By each file's own history, not by the review list, which a file leaves with its verdict. Never throws. */
async function askFates({ session }: AdobeRun, all: readonly OpenSend[]) {
  const sends = all.filter(hasId);
  const answers: Awaited<ReturnType<typeof fetchAdobeContentHistories>> = [];
  try {
    for await (const portion of inTurns(sends, LOOKUP_PORTION)) {
      const ids = portion.map(({ id }) => id);
      const asking = fetchAdobeContentHistories(session.page, ids, LOOKUP_CONCURRENCY);
      const waited = await within(LOOKUP_MS, asking, session.gone);
      if (waited.outcome !== 'done') break;
      answers.push(...waited.value);
    }
  } catch (error) {
    log(`Could not ask about ${countOf(sends.length)} sent: ${errorText(error)}`);
  }
  const fates: Record<Fate, KnownSend[]> = { taken: [], pending: [], gone: [], unknown: [] };
  // What had a verdict was submitted, though its owner may have taken it off sale since.
  const verdicts = adobeStoreRead.getApprovalForFileIds(sends.map(({ id }) => id));
  for (const [place, send] of sends.entries())
    fates[verdicts.has(send.id) ? 'taken' : fateOf(answers[place])].push(send);
  return { ...fates, unknown: [...fates.unknown, ...all.filter((send) => !hasId(send))] };
}

function fateOf(answer?: Parameters<typeof classifyAdobeHistory>[0]): Fate {
  if (!answer) return 'unknown';
  const { kind } = classifyAdobeHistory(answer);
  if (kind === 'inReview' || kind === 'approved' || kind === 'rejected') return 'taken';
  if (kind === 'notSubmitted') return 'pending';
  // A 404 is no proof: another account's session gets one for a file in review, as would a changed address.
  return kind === 'deleted' ? 'gone' : 'unknown';
}

function placeOf(path: string): string {
  return placeNow('adobe', path);
}

function hasId(send: OpenSend): send is KnownSend {
  return Boolean(send.id);
}

function pathsOf(sends: readonly OpenSend[]): string[] {
  return sends.map(({ path }) => path);
}

function idEntriesOf(sends: readonly OpenSend[]) {
  return sends.map(({ path, id }) => ({ filePath: path, fileId: id ?? '' }));
}
