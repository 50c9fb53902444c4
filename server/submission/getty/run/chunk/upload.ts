import { errorText } from '../../../../lib/error-text';
import { notUploadedText, stillWhole } from '../../../core/files/gone-files';
import { emitBrowser, emitFile, emitUploadCounts } from '../../../core/run-voice';
import { recordAgencyPage } from '../../../recorder/recorder';
import { reload } from '../../portal/page/steps';
import { detectFailedUploads, uploadFiles } from '../../portal/page/upload';
import { type Chunk, entryNamed, failFile, type GettyChunkEntry, logRun, pathsOf } from '../run-state';
import { uploadFilesViaApi } from './api-upload';
import { clearOwnStatus } from './records';

/** Whatever the API does not deliver goes through the page. */
export async function uploadChunk(chunk: Chunk, useApi: boolean): Promise<void> {
  const { entries, failed } = chunk;
  const left = await dropUnready(chunk, useApi ? await runApiUpload(chunk) : entries);
  chunk.signal.throwIfAborted();
  if (left.length > 0) await runBrowserUpload(chunk, left);
  else if (chunk.entries.length > 0) {
    logRun('All files uploaded via API — reloading batch page…');
    const settled = await reload(chunk, 'domcontentloaded');
    if (!settled) logRun('Post-API-upload reload did not fully settle — continuing');
  }
  // Of this chunk alone: the page adds what earlier chunks have submitted.
  emitUploadCounts(chunk.emit, {
    total: entries.length,
    succeeded: entries.length - failed.size,
    failed: failed.size,
  });
}

/** Gives those of `wanted` that are on the disk, and whole. No later step waits for the others. */
async function dropUnready(chunk: Chunk, wanted: readonly GettyChunkEntry[]): Promise<GettyChunkEntry[]> {
  const reasons = new Map<string, string>();
  await stillWhole('getty', pathsOf(wanted), (path, reason) => reasons.set(path, reason));
  for (const entry of wanted) {
    const reason = reasons.get(entry.absPath);
    if (!reason) continue;
    logRun(`${entry.file} is left out: ${reason}`);
    failFile(chunk, entry, notUploadedText(reason));
    chunk.leftOut.set(entry, reason);
  }
  chunk.entries = chunk.entries.filter((entry) => !chunk.leftOut.has(entry));
  return wanted.filter((entry) => !chunk.leftOut.has(entry));
}

/** Gives the files that it did not deliver. */
async function runApiUpload(chunk: Chunk): Promise<readonly GettyChunkEntry[]> {
  const { page, batchId, entries, emit, signal } = chunk;
  logRun(`Attempting API upload for ${entries.length} file(s)…`);
  try {
    const filePaths = pathsOf(entries);
    const { succeeded, failed } = await uploadFilesViaApi({ page, batchId, filePaths, emit, signal });
    chunk.summary.uploaded += succeeded.length;
    if (failed.length > 0) {
      logRun(
        `API upload: ${succeeded.length} succeeded, ${failed.length} failed — falling back to browser for failed files`,
      );
    }
    return entries.filter(({ absPath }) => !succeeded.includes(absPath));
  } catch (error) {
    signal.throwIfAborted();
    emitBrowser(
      emit,
      `API upload failed entirely: ${errorText(error)} — falling back to browser`,
      'navigate',
    );
    return entries;
  }
}

async function runBrowserUpload(chunk: Chunk, entries: readonly GettyChunkEntry[]): Promise<void> {
  const { page, emit, signal } = chunk;
  const onStep = (message: string) => emitBrowser(emit, message, 'navigate');
  logRun(`Browser upload: uploading ${entries.length} file(s)…`);
  onStep(`Uploading ${entries.length} file(s) via browser${chunk.label}…`);
  await uploadFiles(chunk, pathsOf(entries), onStep, signal);
  const refused = (await detectFailedUploads(page)).map((name) => entryNamed(chunk, name));
  await recordAgencyPage(page, { agency: 'getty', step: 'upload-page' });
  for (const entry of entries) {
    if (refused.includes(entry)) {
      clearOwnStatus(chunk.batchId, [entry.absPath]);
      failFile(chunk, entry, 'Upload failed — cleared for retry');
      logRun(`Upload failed: ${entry.file} — DB status cleared`);
    } else {
      chunk.summary.uploaded++;
      emitFile(emit, entry.file, 'uploaded');
    }
  }
}
