/*
 * A click on Submit whose outcome is not stored: the program ended, or the portal went away, before the files were
 * seen in review. They would show as new and go a second time. So each click is noted first, and the next run asks
 * the portal about what is still noted before it sends anything.
 */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../lib/error-text';
import { commitBatch } from '../../../services/status-controller';
import { getDb } from '../../../services/storage/database';
import { forgetUnfinished, listUnfinished, noteUnfinished } from '../../../services/storage/unfinished-work';
import { safeGoto } from '../../browser/navigation';
import { recordChunk } from '../../core/chunk-record';
import { emitBrowser, emitFile } from '../../core/run-voice';
import { sameNameKey } from '../../core/same-name/same-name-guard';
import { accessOf } from '../portal/api/esp-request';
import { scrapeAwaitingReviewIds } from '../portal/page/submit';
import { classOf, readTiles } from '../portal/page/tiles';
import { BATCH_SEL } from '../portal/selectors';
import { batchUrl } from '../portal/urls';
import { fetchBatchResults, isBatchGone } from '../readers/batch-results';
import { type Chunk, type GettyChunkEntry, type GettyRun, logRun } from './run-state';

type NotedFile = Pick<GettyChunkEntry, 'file' | 'absPath'>;
type NotedBatch = Pick<Chunk, 'batchId' | 'folder' | 'contentType' | 'startedAt'>;

interface OpenSubmit extends NotedBatch {
  files: NotedFile[];
}

/** A file that is in neither did not go. */
interface Outcome {
  went: { filePath: string; fileId: string }[];
  unknown: NotedFile[];
}

/** Replaces what was noted of the batch. Without files nothing is open. */
export function noteOpenSubmit(batch: NotedBatch, open: readonly NotedFile[]): void {
  const { batchId, folder, contentType, startedAt } = batch;
  const files = open.map(({ file, absPath }) => ({ file, absPath }));
  if (files.length === 0) {
    forgetUnfinished('getty-submit', batchId);
    return;
  }
  const note = JSON.stringify({ batchId, folder, contentType, startedAt, files } satisfies OpenSubmit);
  // In a transaction it is on the disk before the click.
  getDb().transaction(() => noteUnfinished('getty-submit', batchId, note))();
}

/** Stores what went. Gives those of the run's files that must not be sent, and has counted them. */
export async function settleOpenSubmits(
  run: GettyRun,
  entries: readonly GettyChunkEntry[],
): Promise<Set<GettyChunkEntry>> {
  const { emit, summary, options } = run;
  const left = new Set<GettyChunkEntry>();
  const entriesAt = (path: string) =>
    entries.filter((entry) => !left.has(entry) && sameNameKey(entry.absPath) === sameNameKey(path));

  for (const { value } of listUnfinished('getty-submit')) {
    const open: OpenSubmit = JSON.parse(value);
    emitBrowser(emit, `Checking what became of the earlier submit of batch ${open.batchId}…`, 'navigate');
    const { went, unknown } = await readOutcome(run.session.page, open, run.signal);
    run.signal.throwIfAborted();
    if (went.length > 0) store(run, open, went);
    for (const entry of went.flatMap(({ filePath }) => entriesAt(filePath))) {
      left.add(entry);
      summary.skipped++;
      emitFile(emit, entry.file, 'skipped', { error: 'Already submitted' });
    }

    // A forced run is the way out, should the portal never tell.
    const stillOpen = unknown.filter(({ absPath }) => !options.force || entriesAt(absPath).length === 0);
    noteOpenSubmit(open, stillOpen);
    for (const entry of stillOpen.flatMap(({ absPath }) => entriesAt(absPath))) {
      const error = `It may have gone with batch ${open.batchId}, and Getty does not say — not sent again`;
      left.add(entry);
      summary.failed++;
      emitFile(emit, entry.file, 'error', { error });
      emitBrowser(emit, `Held back ${entry.file} — ${error}`, 'submit');
    }
  }
  return left;
}

async function readOutcome(
  page: Page,
  { batchId, files }: OpenSubmit,
  signal: AbortSignal,
): Promise<Outcome> {
  const outcome: Outcome = { went: [], unknown: [] };
  try {
    // Days may have passed, and a card with a verdict no longer says "Awaiting review".
    const rows = await fetchBatchResults(batchId, await accessOf(page, signal));
    const judged = rows.filter(({ fileId, status }) => fileId && ['approved', 'rejected'].includes(status));
    const ids = new Map(judged.map(({ fileName, fileId }) => [sameNameKey(fileName ?? ''), fileId]));
    const listed = new Set(rows.map(({ fileName }) => sameNameKey(fileName ?? '')));
    const isListed = ({ file }: NotedFile) => listed.has(sameNameKey(file)) || listed.has('');
    const undecided = files.filter((noted) => isListed(noted) && !ids.has(sameNameKey(noted.file)));

    const unsent = new Set<string>();
    if (undecided.length > 0) {
      await safeGoto(page, batchUrl(batchId), { waitForSelector: BATCH_SEL.fileInput });
      const inReview = await scrapeAwaitingReviewIds(page, rows.length - judged.length, signal);
      for (const { filename, id } of inReview) ids.set(sameNameKey(filename), id);
      for (const tile of await readTiles(page)) {
        if (['ready', 'incomplete', 'invalid'].includes(classOf(tile))) unsent.add(sameNameKey(tile.name));
      }
    }
    for (const noted of files) {
      const fileId = ids.get(sameNameKey(noted.file));
      if (fileId) outcome.went.push({ filePath: noted.absPath, fileId });
      else if (isListed(noted) && !unsent.has(sameNameKey(noted.file))) outcome.unknown.push(noted);
    }
  } catch (error) {
    logRun(`Batch ${batchId} of an earlier submit could not be read: ${errorText(error)}`);
    if (!isBatchGone(error)) outcome.unknown = files;
  }
  return outcome;
}

function store({ emit, options }: GettyRun, open: OpenSubmit, went: Outcome['went']): void {
  const { batchId, folder, contentType, startedAt } = open;
  const filePaths = went.map(({ filePath }) => filePath);
  commitBatch({ agency: 'getty', filePaths, status: 'submitted', fileIdEntries: went, batchId });
  emitBrowser(emit, `${went.length} file(s) had gone with batch ${batchId} — stored as submitted`, 'submit');
  recordChunk(
    { agency: 'getty', folder, runLog: options.runLog },
    {
      batch_type: contentType,
      file_count: went.length,
      submitted: went.length,
      failed: 0,
      skipped: 0,
      duration_ms: 0,
      started_at: startedAt,
    },
  );
}
