import { basename, join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../lib/error-text';
import { sleep } from '../../../lib/waits';
import { withoutUpdates } from '../../../services/metadata/embedded/file-updates';
import { recordProvenUploads } from '../../../services/status-controller/upload-records';
import { NoAnswerError } from '../../browser/document-load';
import { withLine } from '../../browser/sign-in';
import { notUploadedText, type OnLeftOut } from '../../core/files/gone-files';
import { type Emit, emitBrowser, emitFile, emitStage } from '../../core/run-voice';
import { readSizes } from '../../core/untracked/files';
import {
  listAllNeedsEditsClips,
  matchClipsByFilename,
  nameKey,
  type Pond5Clip,
  Pond5ListingError,
} from '../portal/listing';
import { log } from '../portal/log';
import { assertPond5Session } from '../portal/session-check';
import { type OnLeaving, uploadFilesViaUppy } from '../portal/uploader';
import { leavingNotes, noteListed } from './in-transit';
import { pond5IngestTimeoutMs } from './outcome';
import type { OnPortal, Pond5Run } from './run-state';

const POND5_INGEST_POLL_INTERVAL_MS = 15_000;

/** Gives the files whose clips are to be waited for. */
export async function uploadFiles(run: Pond5Run, onPortal: OnPortal, wanted: string[]): Promise<string[]> {
  const { emit, signal, summary } = run;
  const { folder, mode } = run.options;
  const fail = (name: string, error: string) => {
    run.failed.push(name);
    summary.failed++;
    emitFile(emit, name, 'error', { error });
  };
  // Chrome takes the path of a missing file without a word, and hands the uploader an empty one.
  const sizes = await readSizes(folder, wanted, (name, error) =>
    fail(name, `upload failed: the local file could not be read (${errorText(error)})`),
  );
  const names = [...sizes.keys()];
  if (names.length === 0) return [];
  emitStage(emit, 'uploading', `Uploading ${names.length} file(s) to Pond5…`);
  const paths = names.map((name) => join(folder, name));
  // The page, and a human check on it, can take minutes.
  const onLeftOut: OnLeftOut = (path, reason) => fail(basename(path), notUploadedText(reason));
  const upload = (page: Page) =>
    uploadFilesViaUppy(
      page,
      paths,
      signal,
      tellingCount(emit, names.length, leavingNotes(folder)),
      onLeftOut,
    );
  const sent = await withoutUpdates(paths, signal, () => onPortal(upload));

  run.sent = sent.uploadedNames;
  for (const name of sent.failedNames) fail(name, 'upload failed');
  if (mode === 'upload-only') {
    recordProvenUploads('pond5', folder, sent.completedNames);
    countUploaded(run, sent.uploadedNames);
  }
  // The sign-in may have come in place of the uploader.
  if (sent.failedNames.length > 0) await onPortal(assertPond5Session);
  return mode === 'upload-only' ? [] : sent.uploadedNames;
}

/** With each look at the uploader, that is every two seconds at most. */
function tellingCount(emit: Emit, total: number, note: OnLeaving): OnLeaving {
  let told = 0;
  return (files) => {
    note(files);
    const count = files.complete.length;
    if (count > told) emitStage(emit, 'uploading', `Uploaded ${count} of ${total} file(s) to Pond5…`);
    told = count;
  };
}

/** A file has arrived when the listing shows a clip of its name that was not in the snapshot. */
export async function waitForIngest(
  run: Pond5Run,
  onPortal: OnPortal,
  { sent, underWay }: { sent: readonly string[]; underWay: readonly string[] },
  snapshot: readonly Pond5Clip[],
): Promise<void> {
  const names = [...underWay, ...sent];
  if (names.length === 0) return;
  const { emit, signal } = run;
  const say = (message: string) => emitBrowser(emit, message, 'wait-processing');
  const snapshotIds = new Set(snapshot.map(({ clipId }) => clipId));
  const pending = new Map(names.map((name) => [nameKey(name), name]));
  const limitMs = pond5IngestTimeoutMs(names);
  const deadline = Date.now() + limitMs;
  run.waitMin = limitMs / 60_000;

  say(`Waiting for Pond5 to process ${pending.size} clip(s)…`);
  const list = () => onPortal((page) => listAllNeedsEditsClips(page, names, signal));
  for (let read = 1; !signal.aborted; read++) {
    const clips = await withLine(list, say, signal).catch(nothingYet);
    if ('outcome' in clips) break;
    const arrived: string[] = [];
    for (const [key, { clipId }] of matchClipsByFilename(clips, snapshotIds, pending)) {
      arrived.push(pending.get(key) as string);
      pending.delete(key);
      run.targetClipIds.add(clipId);
    }
    recordProvenUploads('pond5', run.options.folder, arrived);
    noteListed(arrived);
    countUploaded(
      run,
      arrived.filter((name) => !underWay.includes(name)),
    );
    log().info(
      `ingest read ${read}: ${clips.length} listed, ${arrived.length} matched, ${pending.size} pending`,
    );
    if (pending.size === 0 || Date.now() >= deadline || signal.aborted) break;
    say(`Still waiting for Pond5 to process ${pending.size} clip(s)…`);
    await sleep(POND5_INGEST_POLL_INTERVAL_MS, signal);
  }
  if (pending.size === 0 || signal.aborted) return;

  run.stillProcessing = [...pending.values()];
  const left = run.stillProcessing.join(', ');
  log().warn(`not listed within ${run.waitMin} minutes, ${pending.size} of ${names.length}: ${left}`);
  say(`Uploaded, still being processed by Pond5 — do not re-upload: ${left}`);
}

/** One error page, or one answer that never comes, must not cost the uploaded files their metadata. */
function nothingYet(error: unknown): Pond5Clip[] {
  if (error instanceof Pond5ListingError || error instanceof NoAnswerError) return [];
  throw error;
}

function countUploaded({ summary, emit }: Pond5Run, names: readonly string[]): void {
  summary.uploaded += names.length;
  for (const name of names) emitFile(emit, name, 'uploaded');
}
