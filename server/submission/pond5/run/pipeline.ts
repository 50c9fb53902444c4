import { extname } from 'node:path';
import { getMediaType } from '../../../../common/library/media-types';
import { sleep } from '../../../lib/waits';
import { uploadsTo } from '../../../services/status-controller/upload-records';
import { getDb } from '../../../services/storage/database';
import { type Emit, emitBrowser, emitError, emitNews, emitStage, emptySummary } from '../../core/run-voice';
import { leaveOutUnsupported } from '../../core/untracked/files';
import type { CsvFile } from '../../csv/csv-file';
import { submitSelectedClips } from '../portal/curator-submit';
import { listAllNeedsEditsClips } from '../portal/listing';
import { log } from '../portal/log';
import { withPond5Browser } from '../portal/login';
import { type Ending, enterPond5, finish, runPond5Flow } from './flow';
import { leaveOutNamesakes, matchBatch } from './match';
import { applyMetadata, buildRows } from './metadata';
import {
  composePond5Summary,
  failedUploadNote,
  nothingToApplyText,
  onlyRawText,
  pond5ApplyShortfall,
  pond5SummaryOutcome,
  rawNote,
  skippedNotes,
  stillProcessingNote,
  stoppedText,
} from './outcome';
import type { OnPortal, Pond5Run, Pond5RunOptions } from './run-state';
import { selectCompleteClips } from './selection';
import { uploadFiles, waitForIngest } from './upload';

/** The listing takes a moment to show the keywords that were just applied. */
const POND5_APPLY_SETTLE_MS = 8000;
const RAW_REASON = 'Pond5 does not accept raw files';

/** Tells its end only when the browser has closed, so that the next action finds the profile free. */
export function runPond5Pipeline(options: Pond5RunOptions, emit: Emit, signal: AbortSignal): Promise<void> {
  return runPond5Flow('submit', emit, async () => {
    const { folder, files, mode, headless } = options;
    const summary = { ...emptySummary(), totalFiles: files.length };
    log().info(`run start: mode=${mode} folder="${folder}" ${files.length} file(s)`);
    if (files.length === 0) return finish(emit, { message: 'No files selected for Pond5.' }, summary);

    const isNoRaw = (name: string) => getMediaType(extname(name)) !== 'raw';
    const { supported, unsupported: raw } = leaveOutUnsupported(files, isNoRaw, RAW_REASON, emit);
    summary.skipped = raw.length;
    if (supported.length === 0)
      return finish(emit, { message: onlyRawText(raw), outcome: 'warning' }, summary);

    const run: Pond5Run = {
      options: { ...options, files: supported },
      emit,
      signal,
      summary,
      targetClipIds: new Set(),
      waitMin: 0,
      sent: [],
      raw,
      withoutTexts: [],
      notFound: [],
      heldBack: [],
      nameTaken: [],
      nameListed: [],
      marked: [],
      failed: [],
      stillProcessing: [],
    };
    const selected = leaveOutNamesakes(run);
    const rows = mode === 'upload-only' ? [] : buildRows(run, selected);

    emitStage(emit, 'browser-submit', 'Launching browser for Pond5…');
    const end = await withPond5Browser(
      { mode: headless ? 'headless' : 'visible', signal },
      async (session) => {
        const entry = await enterPond5(session, emit);
        signal.throwIfAborted();
        if ('error' in entry) return entry;
        const ending = await deliver(run, entry.onPortal, selected, rows);
        await session.saveCookies();
        return ending;
      },
    );

    log().info(`run end: ${JSON.stringify(summary)}`);
    if (end === 'stopped') return finish(emit, { message: stoppedText(run) }, summary);
    if ('message' in end) return finish(emit, end, summary);
    emitError(emit, 'error', end.error);
    emitNews(emit, { type: 'pipeline:completed', summary });
  });
}

async function deliver(
  run: Pond5Run,
  onPortal: OnPortal,
  selected: string[],
  rows: CsvFile[],
): Promise<Ending> {
  const { emit, signal, summary } = run;
  const { mode } = run.options;

  emitBrowser(emit, 'Reading existing Pond5 needs-edits uploads…', 'navigate');
  const known = [...selected, ...uploadsTo(getDb(), 'pond5').map(({ sentAs }) => sentAs)];
  const snapshot = await onPortal((page) => listAllNeedsEditsClips(page, known, signal));
  signal.throwIfAborted();
  const named = snapshot.filter(({ originalFilename }) => originalFilename).length;
  log().info(`snapshot: ${snapshot.length} clip(s), ${named} with a file name`);
  const batch = mode === 'upload-only' ? selected : rows.map(({ filename }) => filename);
  const { toUpload, underWay } = matchBatch(run, snapshot, selected, batch);
  if (batch.length === 0)
    return { message: nothingToApplyText(selected) + rawNote(run.raw), outcome: 'warning' };

  const sent = await uploadFiles(run, onPortal, toUpload);
  signal.throwIfAborted();
  if (mode === 'upload-only') {
    return { message: `Pond5 upload complete: uploaded ${summary.uploaded} file(s).${leftoverNotes(run)}` };
  }
  await waitForIngest(run, onPortal, { sent, underWay }, snapshot);
  signal.throwIfAborted();

  const leftOut = new Set([
    ...run.stillProcessing,
    ...run.failed,
    ...run.heldBack,
    ...run.nameTaken,
    ...run.nameListed,
    ...run.marked,
  ]);
  const applyRows = rows.filter(({ filename }) => !leftOut.has(filename));
  const result = await applyMetadata(run, onPortal, applyRows);
  signal.throwIfAborted();
  if (mode === 'submit') return submitCompleteClips(run, onPortal, result?.success ?? false);

  const shortfall = pond5ApplyShortfall({
    rowsSent: applyRows.length,
    notFoundInRows: run.notFound.length,
    result,
  });
  const input = { ...run, mode, shortfall };
  return { message: composePond5Summary(input), outcome: pond5SummaryOutcome(input) };
}

async function submitCompleteClips(run: Pond5Run, onPortal: OnPortal, wasApplied: boolean): Promise<Ending> {
  const { emit, signal, summary } = run;
  if (wasApplied) {
    emitBrowser(emit, 'Waiting for Pond5 to apply the metadata before selecting…', 'wait-processing');
    await sleep(POND5_APPLY_SETTLE_MS, signal);
    signal.throwIfAborted();
  }
  let selection = { selected: 0, skippedIncomplete: 0 };
  if (run.targetClipIds.size > 0) {
    emitBrowser(emit, 'Selecting clips with complete metadata…', 'select-batch');
    selection = await onPortal((page) => selectCompleteClips(page, run));
  }
  const { selected, skippedIncomplete } = selection;
  if (selected > 0) summary.submitted = await onPortal((page) => submitSelectedClips(page, emit, signal));
  // What has left for the curator is told, stop or not.
  if (summary.submitted === 0) signal.throwIfAborted();

  const counts = `Pond5 submit complete: selected ${selected}, skipped ${skippedIncomplete} incomplete.`;
  return { message: `${counts}${leftoverNotes(run)} ${submitText(selected, summary.submitted)}` };
}

function submitText(selected: number, submitted: number): string {
  if (submitted > 0) return `Submitted ${submitted} clip(s) to the Pond5 curator.`;
  return selected > 0
    ? 'Curator submit did not complete — the clips are selected on Pond5.'
    : 'No complete clip to submit.';
}

function leftoverNotes(run: Pond5Run): string {
  return stillProcessingNote(run.stillProcessing) + failedUploadNote(run.failed) + skippedNotes(run);
}
