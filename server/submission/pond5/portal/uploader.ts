/* Pond5 takes media only through the uploader on My Uploads. The transfer lives in that page, and ends with it. */
import { basename, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { sleep, within } from '../../../lib/waits';
import { jsClick } from '../../browser/page-steps';
import { nameKey } from './listing';
import { log } from './log';
import { POND5_SEL } from './selectors';
import { assertPond5Session, assertWindowOpen, openPond5Page } from './session-check';
import { buildMyUploadsUrl } from './urls';

/** Counted from the last progress: a batch of clips may well take hours. */
export const UPPY_COMPLETE_TIMEOUT_MS = 900_000;
const UPPY_POLL_INTERVAL_MS = 2000;
const FILE_INPUT_TIMEOUT_MS = 15_000;

/** Local names, in the order given. A file that a stop has cut off is in none of the lists. */
export interface UppyUploadResult {
  /** Also those that the uploader says nothing of: the listing will tell. */
  uploadedNames: string[];
  failedNames: string[];
  /** Those that the uploader reports as complete. */
  completedNames: string[];
}

export interface UppyFile {
  name: string;
  state: 'complete' | 'failed' | 'unfinished';
  bytesSent: number;
}

/** Told all files that have gone up so far, with every progress: the watch may end in an error. */
type OnComplete = (names: string[]) => void;

/** Looks for a challenge only before any file is handed over, so that doing it again sends nothing twice. */
export async function uploadFilesViaUppy(
  page: Page,
  filePaths: readonly string[],
  signal?: AbortSignal,
  onComplete?: OnComplete,
): Promise<UppyUploadResult> {
  if (filePaths.length === 0) return { uploadedNames: [], failedNames: [], completedNames: [] };
  await openPond5Page(page, buildMyUploadsUrl(1));
  await assertPond5Session(page);
  const input = await openDashboard(page);
  await input.uploadFile(...filePaths.map((path) => resolve(path)));
  const names = filePaths.map((path) => basename(path));
  const result = await watchTransfer(names, () => readUploader(page), signal, onComplete);
  if (result.failedNames.length > 0) log().warn(`Uppy transfer failures: ${result.failedNames.join(', ')}`);
  return result;
}

/** `read` gives nothing while the uploader's state is unknown. What it said last then still holds. */
export async function watchTransfer(
  names: readonly string[],
  read: () => Promise<UppyFile[] | undefined>,
  signal?: AbortSignal,
  onComplete?: OnComplete,
): Promise<UppyUploadResult> {
  let files: UppyFile[] = [];
  const named = (...wanted: (UppyFile['state'] | undefined)[]) => {
    const states = new Map(files.map(({ name, state }) => [nameKey(name), state]));
    return names.filter((name) => wanted.includes(states.get(nameKey(name))));
  };
  let lastProgressAt = Date.now();
  do {
    const seen = await within(Infinity, read(), signal);
    if (seen.outcome !== 'done') break;
    if (seen.value && JSON.stringify(seen.value) !== JSON.stringify(files)) {
      files = seen.value;
      lastProgressAt = Date.now();
      onComplete?.(named('complete'));
    }
    if (files.length >= names.length && files.every(({ state }) => state !== 'unfinished')) break;
    if (Date.now() - lastProgressAt >= UPPY_COMPLETE_TIMEOUT_MS) break;
  } while ((await sleep(UPPY_POLL_INTERVAL_MS, signal)) === 'done');

  const completedNames = named('complete');
  return signal?.aborted
    ? { uploadedNames: completedNames, failedNames: named('failed'), completedNames }
    : {
        uploadedNames: named('complete', undefined),
        failedNames: named('failed', 'unfinished'),
        completedNames,
      };
}

async function openDashboard(page: Page) {
  // From inside the page, since a lightbox may cover the button.
  const isClicked =
    (await jsClick(page, POND5_SEL.uploadDashboardTrigger)) ||
    (await jsClick(page, POND5_SEL.uploadDashboardTriggerFallback));
  if (!isClicked) throw new Error('Pond5 "Upload New File" button not found on My Uploads');
  const input = await page
    .waitForSelector(POND5_SEL.uppyFileInput, { timeout: FILE_INPUT_TIMEOUT_MS })
    .catch(() => null);
  if (!input) throw new Error('Pond5 Uppy file input not found');
  return input;
}

declare const window: {
  uppyInstance?: {
    getFiles?(): {
      name?: string;
      meta?: { name?: string };
      error?: unknown;
      progress?: { uploadComplete?: boolean; bytesUploaded?: number | false };
    }[];
  };
};

async function readUploader(page: Page): Promise<UppyFile[] | undefined> {
  assertWindowOpen(page);
  return page
    .evaluate(() =>
      window.uppyInstance?.getFiles?.().map(
        ({ name, meta, error, progress }): UppyFile => ({
          name: String(name ?? meta?.name ?? ''),
          state: error ? 'failed' : progress?.uploadComplete ? 'complete' : 'unfinished',
          bytesSent: Number(progress?.bytesUploaded) || 0,
        }),
      ),
    )
    .catch(() => undefined);
}
