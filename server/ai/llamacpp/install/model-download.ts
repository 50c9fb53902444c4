/*
 * Brings the files of a catalogue entry into the model store, and empties that store. Both jobs
 * share one queue, so a removal cannot run in the middle of a download. A download first works out
 * what is missing, checks the disk and reads the digests, then takes the files one after another.
 * Each file grows under a `.part` name and gets its final name only after its size, and its digest
 * where one is listed, have been checked. That partial file is what a later attempt continues
 * from.
 */
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ModelDownloadResult } from '../../../../common/ai/llamacpp';
import { errorText } from '../../../lib/error-text';
import { sha256File } from '../../../lib/file-hash';
import { getLogger } from '../../../lib/logger/registry';
import { untilReleased } from '../../../lib/rename-with-release';
import { fileSize, removeDirWithRetry } from '../../core/download/disk';
import { DownloadFailure, downloadTo } from '../../core/download/download-file';
import {
  type CatalogueEntry,
  type CatalogueFile,
  entryFiles,
  entryStatus,
  filePath,
  isPresent,
  mandatoryFiles,
  modelsDir,
} from '../catalogue';
import { assertFreeSpace, inTurn, lookUp, type ReportProgress } from './fetching';
import { LlamacppProvisionError } from './provision-error';

const MODEL_HUB = 'https://huggingface.co';
/** A download never fills the disk to the brim. */
const SLACK_BYTES = 256 * 1024 * 1024;

/**
 * What one download hands down through its steps: the folder to fill, the base address to fetch
 * from, and the caller's report and cancel.
 */
interface Transfer {
  store: string;
  hub: string;
  report: ReportProgress;
  signal?: AbortSignal;
}

/** Fetches what the store lacks of an entry, continuing where an earlier attempt ended. One runs at a time. */
export function downloadLlamacppEntry(
  entry: CatalogueEntry,
  report: ReportProgress,
  signal?: AbortSignal,
  store = modelsDir(),
  hub = MODEL_HUB,
): Promise<ModelDownloadResult> {
  // The work starts inside the turn, so what is missing is measured after an earlier download has
  // ended.
  return inTurn('models', () => downloadEntry(entry, { store, hub, report, signal }));
}

/** Deletes the whole store, and gives the bytes it held. */
export function removeLlamacppModels(store = modelsDir()): Promise<number> {
  return inTurn('models', async () => {
    // Has to be counted before the folder goes.
    const bytes = await bytesIn(store);
    await removeDirWithRetry(store);
    return bytes;
  });
}

async function downloadEntry(entry: CatalogueEntry, transfer: Transfer): Promise<ModelDownloadResult> {
  const { store, signal } = transfer;
  // Counted before anything is fetched, it serves both as the space to demand and as the figure in
  // the result.
  const bytesFetched = await outstandingBytes(entry, store);
  // The space check measures this directory, so it is created first.
  await mkdir(store, { recursive: true });
  await assertFreeSpace(store, bytesFetched + SLACK_BYTES);
  const digests = await listDigests(entry, transfer);
  const download = (file: CatalogueFile) =>
    downloadFile(file, digests.get(`${treeOf(file)}/${file.filename}`), transfer);

  let noResumeSupport = false;
  for (const file of mandatoryFiles(entry)) {
    // A restarted drafter does not set this flag.
    if ((await download(file)).restarted) noResumeSupport = true;
  }
  const { draft } = entry;
  if (draft) {
    await download(draft).catch((error: unknown) => {
      // Without this a cancel during the drafter would pass for a finished download.
      if (signal?.aborted) throw error;
      getLogger('ai').warn(
        `llamacpp: optional drafter ${draft.filename} failed (${errorText(error)}); ` +
          'the entry stays usable without speculative decoding.',
      );
    });
  }
  return {
    id: entry.id,
    bytesFetched,
    draftPresent: entryStatus(entry, store).draftPresent,
    noResumeSupport,
  };
}

async function outstandingBytes(entry: CatalogueEntry, store: string): Promise<number> {
  let sum = 0;
  for (const file of entryFiles(entry)) {
    if (isPresent(file, store)) continue;
    // With 1,000 of 200,000 bytes held, 199,000 are outstanding. A partial file that is too long
    // counts as 0 and does not lower the sum for the others.
    sum += Math.max(0, file.bytes - ((await fileSize(partialPath(file, store))) ?? 0));
  }
  return sum;
}

/** By tree, "/" and path. */
async function listDigests(entry: CatalogueEntry, { hub, signal }: Transfer): Promise<Map<string, string>> {
  const digests = new Map<string, string>();
  // Files of the same repository and commit share one listing, so it is requested once.
  for (const tree of new Set(entryFiles(entry).map(treeOf))) {
    const listing = await lookUp('Repo', `${hub}/api/models/${tree}?expand=1`, { signal });
    // Taken for an empty list, it would let every file pass unverified.
    if (!Array.isArray(listing)) {
      throw new LlamacppProvisionError('download', 'Repo lookup failed: the answer is not a list of files');
    }
    for (const item of listing) {
      // An item without a 64-character oid gets no entry; for such a file `downloadFile` compares
      // the size alone. Lower case makes the comparison independent of how the hub writes its hex
      // digits.
      const oid: unknown = item?.lfs?.oid;
      if (typeof oid === 'string' && oid.length === 64)
        digests.set(`${tree}/${item.path}`, oid.toLowerCase());
    }
  }
  return digests;
}

/** A repository as it was at the file's commit. */
function treeOf({ repo, commit }: CatalogueFile): string {
  return `${repo}/tree/${commit}`;
}

/**
 * Leads one file from whatever is on disk to its final name. A file already present returns at
 * once, without a report.
 */
async function downloadFile(file: CatalogueFile, digest: string | undefined, transfer: Transfer) {
  const { store, report } = transfer;
  const { filename, bytes } = file;
  if (isPresent(file, store)) return { restarted: false };

  const partial = partialPath(file, store);
  const held = (await fileSize(partial)) ?? 0;
  // Too many bytes cannot be the beginning of the right file. With the partial file gone,
  // `receive` begins at zero.
  if (held > bytes) await rm(partial);
  // The hub refuses to send the rest of a file that is whole.
  const { restarted, completed } =
    held === bytes ? { restarted: false, completed: held } : await receive(file, transfer);

  report({ phase: 'verify', file: filename, completed: bytes, total: bytes });
  // Hashes the whole file from disk, so bytes held from an earlier attempt are checked along with
  // the new ones.
  const isDamaged = digest !== undefined && (await sha256File(partial)) !== digest;
  if (isDamaged || completed !== bytes) {
    // Kept, the bad bytes would be resumed or taken for whole at the next attempt.
    await rm(partial);
    throw isDamaged
      ? new LlamacppProvisionError('checksum', `Digest mismatch for ${filename}`)
      : sizeMismatch(file, completed);
  }
  await untilReleased(() => rename(partial, filePath(file, store)));
  return { restarted };
}

/**
 * Translates between the general downloader and this module: its progress becomes reports, its
 * failures become provision errors.
 */
async function receive(file: CatalogueFile, { store, hub, report, signal }: Transfer) {
  const { repo, commit, filename, bytes } = file;
  try {
    return await downloadTo(`${hub}/${repo}/resolve/${commit}/${filename}`, partialPath(file, store), {
      signal,
      httpsOnly: true,
      resume: true,
      onStart: ({ total, restarted }) => {
        // Ends the transfer early when the hub states a wrong size. If it states none, the check
        // on `completed` in `downloadFile` decides.
        if (total !== undefined && total !== bytes) throw sizeMismatch(file, total);
        if (restarted)
          getLogger('ai').warn(`llamacpp: ${filename} — server ignored Range; restarting from zero.`);
      },
      onProgress: ({ completed, restarted }) =>
        report({
          phase: 'download',
          file: filename,
          completed,
          total: bytes,
          ...(restarted && { notice: 'no-resume-support' }),
        }),
    });
  } catch (error) {
    if (!(error instanceof DownloadFailure)) throw error;
    // A failure in the body, a cancel in mid-transfer included, is 'write-failed' and names the
    // file; one before that is 'download'.
    throw error.stage === 'body'
      ? new LlamacppProvisionError('write-failed', `Write failed for ${filename}: ${errorText(error.cause)}`)
      : new LlamacppProvisionError('download', error.message);
  }
}

/** A file of another size would never count as installed. */
function sizeMismatch({ filename, bytes }: CatalogueFile, found: number): LlamacppProvisionError {
  return new LlamacppProvisionError(
    'download',
    `Size mismatch for ${filename}: the model hub has ${found} bytes, Corvalo expects ${bytes}. ` +
      'The model may have been replaced there; update Corvalo or pick another model.',
  );
}

function partialPath(file: CatalogueFile, store: string): string {
  // Sits beside the final file, so finishing is a rename within one folder.
  return `${filePath(file, store)}.part`;
}

async function bytesIn(directory: string): Promise<number> {
  let sum = 0;
  // A folder that cannot be read, such as a store that does not exist, counts as 0 bytes. Partial
  // files count like others.
  for (const entry of await readdir(directory, { withFileTypes: true }).catch(() => [])) {
    const path = join(directory, entry.name);
    sum += entry.isDirectory() ? await bytesIn(path) : ((await fileSize(path)) ?? 0);
  }
  return sum;
}
