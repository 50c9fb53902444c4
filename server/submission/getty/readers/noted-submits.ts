/*
 * A submit whose outcome is not stored: the program ended, or the portal went away, before the files were seen in
 * review, or the user has submitted on the portal what a run left there. They would show as new and go a second time.
 * So the files of a batch are noted before the first is uploaded, and the next run or approval check asks the portal
 * about what is still noted.
 */
import { isVerdict } from '../../../../common/agencies/approvals';
import { errorText } from '../../../lib/error-text';
import { commitBatch } from '../../../services/status-controller';
import { listFileNotes, noteBeforeSubmit } from '../../../services/storage/file-notes';
import { followingMoves, type Holder, placeNow } from '../../../services/storage/moved-files';
import { forgetUnfinished } from '../../../services/storage/unfinished-work';
import { recordChunk } from '../../core/chunk-record';
import type { BatchContentType } from '../../core/files/batch-grouping';
import type { RunLog } from '../../core/run-log';
import { sameNameKey } from '../../core/same-name/same-name-guard';
import type { BatchRecord } from '../portal/api/batch-list';
import type { EspAccess } from '../portal/api/esp-request';
import { type CardClass, classOf, type Tile, type TileInfo } from '../portal/page/tiles';
import { log } from './api-client';
import { type BatchFinder, batchFinder, countIn } from './batch-listing';
import { fetchBatchResults, type GettyContributionResult, isBatchGone } from './batch-results';

export interface NotedFile {
  /** The name on the portal, whatever the file is called by now. */
  file: string;
  absPath: string;
}

interface NotedBatch {
  batchId: string;
  folder: string;
  contentType: BatchContentType;
  startedAt: string;
  /** Auto Submit was off: what lies there is left to the user, and no run sends it a second time. */
  isForUser?: boolean;
}

export interface OpenSubmit extends NotedBatch {
  files: NotedFile[];
}

/** A file that is in none of them is not in the batch. */
export interface Outcome {
  went: { filePath: string; fileId: string }[];
  /** Did not go. Their copies lie there, and the user may still submit them. */
  unsent: NotedFile[];
  unknown: NotedFile[];
}

const SUBMITTED_COUNTS = [
  'contributions_awaiting_review_count',
  'reviewed_contributions_count',
  'revisable_contributions_count',
];

const UNSENT: CardClass[] = ['ready', 'incomplete', 'invalid'];

function countSubmitted(batch: BatchRecord): number {
  return SUBMITTED_COUNTS.reduce((sum, name) => sum + countIn(batch, name), 0);
}

function listOpenSubmits(): OpenSubmit[] {
  return listFileNotes<OpenSubmit>('getty-submit').map(({ note }) => note);
}

/** Each note is read when its turn comes, and names the files where they are then. So it has its own holder. */
export async function forEachOpenSubmit(
  settle: (open: OpenSubmit, holder: Holder, findBatch: BatchFinder) => Promise<void>,
): Promise<void> {
  const findBatch = batchFinder();
  for (const { batchId } of listOpenSubmits()) {
    const holder = Symbol('open submit');
    await followingMoves(holder, async () => {
      const open = listOpenSubmits().find((one) => one.batchId === batchId);
      if (open) await settle(open, holder, findBatch);
    });
  }
}

/** Replaces what was noted of the batch. Without files nothing is open. */
export function noteOpenSubmit(
  batch: NotedBatch,
  open: readonly NotedFile[],
  holder: Holder | undefined,
): void {
  const { batchId, folder, contentType, startedAt, isForUser } = batch;
  const files = open.map(({ file, absPath }) => ({ file, absPath }));
  if (files.length === 0) {
    forgetUnfinished('getty-submit', batchId);
    return;
  }
  const note: OpenSubmit = { batchId, folder, contentType, startedAt, isForUser, files };
  noteBeforeSubmit('getty-submit', [{ id: batchId, note }], holder);
}

/**
 * Of files that have gone with a batch. What another one still holds of them is no open question any more, but looks
 * forgotten there: who submits it sends the files twice.
 */
export function closeOtherSubmits(batchId: string, gone: readonly string[], holder: Holder): void {
  const places = new Set(gone.map((path) => sameNameKey(placeNow(holder, path))));
  for (const open of listOpenSubmits()) {
    const isCopy = ({ absPath }: NotedFile) => places.has(sameNameKey(absPath));
    const copies = open.files.filter(isCopy);
    if (open.batchId === batchId || copies.length === 0) continue;
    const left = open.files.filter((noted) => !isCopy(noted));
    noteOpenSubmit(open, left, undefined);
    recordCopies(open, copies);
  }
}

/** An entry of its own: of a run that has submitted files the history shows no error. */
function recordCopies({ batchId, folder, contentType, startedAt }: OpenSubmit, copies: NotedFile[]): void {
  const names = copies.map(({ file }) => file).join(', ');
  recordChunk(
    { agency: 'getty', folder },
    {
      batch_type: contentType,
      files: copies.map(({ absPath }) => absPath),
      submitted: 0,
      failed: 0,
      skipped: 0,
      duration_ms: 0,
      started_at: startedAt,
      error: `Batch ${batchId} on Getty still holds copies of files that have gone with another batch: delete them there, do not submit them (${names}).`,
    },
  );
}

/** Without a browser. What only the batch page can tell stays noted for the next run. */
export function settleByLists(access: EspAccess): Promise<void> {
  return forEachOpenSubmit(async (open, holder, findBatch) => {
    const { went, unsent, unknown } = await readListedOutcome(open, access, findBatch);
    storeWhatWent(open, went, holder);
    noteOpenSubmit(open, [...unsent, ...unknown], holder);
  });
}

/** Never fails: what cannot be read is unknown. */
export async function readListedOutcome(
  open: OpenSubmit,
  access: EspAccess,
  findBatch: BatchFinder,
): Promise<Outcome> {
  const { batchId, files } = open;
  try {
    const batch = await findBatch(batchId, access);
    const rows = await fetchBatchResults(batchId, access).catch((error: unknown) => {
      if (batch || !isBatchGone(error)) throw error;
    });
    return rows ? listedOutcome(open, rows, batch) : { went: [], unsent: [], unknown: [] };
  } catch (error) {
    log(`Batch ${batchId} of an earlier submit could not be read: ${errorText(error)}`);
    return { went: [], unsent: [], unknown: files };
  }
}

/** That a file is not among the rows proves something only when they are all that the batch counts, and named. */
export function listedOutcome(
  { files, isForUser }: Pick<OpenSubmit, 'files' | 'isForUser'>,
  rows: readonly Pick<GettyContributionResult, 'fileName' | 'fileId' | 'status'>[],
  batch: BatchRecord | undefined,
): Outcome {
  const hasAllRows = batch?.contributions_count === rows.length;
  const allWent =
    hasAllRows && batch.pending_contributions_count === 0 && countSubmitted(batch) === rows.length;
  const isComplete = hasAllRows && rows.every(({ fileName }) => fileName);
  // Right after a submit the counts may be old. That does no harm where no copy is sent again.
  const undecided = rows.filter(({ status }) => !isVerdict(status));
  const noneInReview = isForUser && hasAllRows && batch.pending_contributions_count === undecided.length;

  const outcome: Outcome = { went: [], unsent: [], unknown: [] };
  for (const noted of files) {
    const own = rows.filter(({ fileName }) => sameNameKey(fileName ?? '') === sameNameKey(noted.file));
    const sent = own.find(({ fileId, status }) => fileId && (allWent || isVerdict(status)));
    if (sent) outcome.went.push({ filePath: noted.absPath, fileId: sent.fileId });
    else if (own.length > 0 || !isComplete) outcome[noneInReview ? 'unsent' : 'unknown'].push(noted);
  }
  return outcome;
}

/**
 * Of files that the lists leave open. `inReview` was read with patience; the batch's counts later, so that they tell
 * of a file that Getty still works on whether it is among those in review.
 */
export function shownOutcome(
  files: readonly NotedFile[],
  inReview: readonly TileInfo[],
  tiles: readonly Pick<Tile, 'name' | 'markers'>[],
  batch: BatchRecord | undefined,
): Outcome {
  const areAllSeen =
    typeof batch?.contributions_awaiting_review_count === 'number' &&
    countSubmitted(batch) === inReview.length;
  const outcome: Outcome = { went: [], unsent: [], unknown: [] };
  for (const noted of files) {
    const isOwn = (name: string) => sameNameKey(name) === sameNameKey(noted.file);
    const sent = inReview.find(({ filename }) => isOwn(filename));
    const isUnsent = tiles.some((tile) => isOwn(tile.name) && UNSENT.includes(classOf(tile)));
    if (sent) outcome.went.push({ filePath: noted.absPath, fileId: sent.id });
    else outcome[areAllSeen || isUnsent ? 'unsent' : 'unknown'].push(noted);
  }
  return outcome;
}

export function storeWhatWent(
  open: OpenSubmit,
  went: Outcome['went'],
  holder: Holder,
  runLog?: RunLog,
): void {
  if (went.length === 0) return;
  const { batchId, folder, contentType, startedAt } = open;
  const filePaths = went.map(({ filePath }) => filePath);
  commitBatch({ agency: 'getty', filePaths, status: 'submitted', fileIdEntries: went, batchId, holder });
  closeOtherSubmits(batchId, filePaths, holder);
  recordChunk(
    { agency: 'getty', folder, runLog },
    {
      batch_type: contentType,
      files: filePaths,
      submitted: went.length,
      failed: 0,
      skipped: 0,
      duration_ms: 0,
      started_at: startedAt,
    },
  );
}
