import { basename } from 'node:path';
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { failIfLeft } from '../../../../services/storage/moved-files';
import { type Emit, emitFile, emitUploadCounts } from '../../../core/run-voice';
import { createUnfinishedCheck, UNFINISHED_TEXT } from '../../../transfer/unfinished-files';
import { accessOf } from '../../portal/api/esp-request';
import { uploadSingleFile } from '../../portal/api/media-upload';
import { logAs } from '../../portal/log';
import { bucketOrigin } from '../../portal/urls';

interface ApiUploadOptions {
  /** Only its cookies are used. */
  page: Page;
  batchId: string;
  filePaths: readonly string[];
  emit: Emit;
  signal: AbortSignal;
}

const DEFAULT_CONCURRENCY = 8;

const log = logAs('getty-api-upload');

/** Paths in the order in which they finished; after a stop some are in neither list. Throws when it cannot start. */
export async function uploadFilesViaApi(
  options: ApiUploadOptions,
): Promise<{ succeeded: string[]; failed: string[] }> {
  const { page, batchId, filePaths, emit, signal } = options;
  const succeeded: string[] = [];
  const failed: string[] = [];
  log(`Uploading ${filePaths.length} file(s) via API (concurrency=${DEFAULT_CONCURRENCY})`);
  // Without a bucket every file would leave an empty entry in the batch.
  bucketOrigin();
  const access = await accessOf(page, signal);
  log(`Cookie extracted (${access.cookie.length} characters)`);

  const isUnfinished = createUnfinishedCheck(filePaths);
  const upload = async (path: string) => {
    const fileName = basename(path);
    emitFile(emit, fileName, 'uploading');
    try {
      failIfLeft('getty', path);
      if (await isUnfinished(path)) throw new Error(UNFINISHED_TEXT);
      await uploadSingleFile(access, batchId, path);
      succeeded.push(path);
      emitFile(emit, fileName, 'uploaded');
    } catch (error) {
      if (signal.aborted) return;
      log(`Failed to upload ${fileName}: ${errorText(error)}`);
      failed.push(path);
      emitFile(emit, fileName, 'error', { error: errorText(error) });
    }
    emitUploadCounts(emit, {
      total: filePaths.length,
      succeeded: succeeded.length,
      failed: failed.length,
    });
  };
  const queue = [...filePaths];
  const work = async () => {
    for (let path = queue.shift(); path && !signal.aborted; path = queue.shift()) await upload(path);
  };
  await Promise.all(Array.from({ length: DEFAULT_CONCURRENCY }, work));
  log(`Upload complete: ${succeeded.length} succeeded, ${failed.length} failed`);
  return { succeeded, failed };
}
