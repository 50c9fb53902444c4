/* Pond5 takes media only through the uploader on My Uploads. The transfer lives in that page, and ends with it. */
import { basename, resolve } from 'node:path';
import type { ElementHandle, Page } from 'puppeteer-core';
import { createAwakeClock, sleep, within } from '../../../lib/waits';
import { jsClick } from '../../browser/page-steps';
import { isOfGonePage } from '../../browser/session';
import { type OnLeftOut, stillWhole } from '../../core/files/gone-files';
import { nameKey } from './listing';
import { log } from './log';
import { POND5_SEL } from './selectors';
import { assertPond5Session, assertWindowOpen, openWholePage } from './session-check';
import { buildMyUploadsUrl } from './urls';

/** Counted from the last progress: a batch of clips may well take hours. */
const UPPY_COMPLETE_TIMEOUT_MS = 900_000;
/** Between two looks no more than this counts, so that the uploader can go on when the computer has slept. */
const LONGEST_LOOK_MS = 600_000;
const UPPY_POLL_INTERVAL_MS = 2000;
const FILE_INPUT_TIMEOUT_MS = 15_000;
/** The uploader goes by their order. So many may get through between two looks. */
const NEXT_IN_LINE = 10;
/** No line carries more in that time, and few carry more than the second. */
const MOST_BYTES_UNSEEN = 250_000_000;
const USUAL_BYTES_UNSEEN = 50_000_000;
/** Its progress comes in steps, so the last one that was seen lies below the whole. */
const NEARLY_ALL = 0.8;

/** Local names, in the order given. A file that a stop has cut off is in none of the lists. */
interface UppyUploadResult {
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
  size?: number;
}

/** Told before the first byte and with every progress: the watch may end in an error, or with the program. */
export type OnLeaving = (files: {
  complete: string[];
  /** They may get through before the next look, or have got through without an answer. */
  doubtful: string[];
  isOver?: boolean;
}) => void;

/** Looks for a challenge only before any file is handed over, so that doing it again sends nothing twice. */
export async function uploadFilesViaUppy(
  page: Page,
  filePaths: readonly string[],
  signal?: AbortSignal,
  onLeaving?: OnLeaving,
  onLeftOut?: OnLeftOut,
): Promise<UppyUploadResult> {
  const nothing = { uploadedNames: [], failedNames: [], completedNames: [] };
  if (filePaths.length === 0) return nothing;
  await openWholePage(page, buildMyUploadsUrl(1));
  await assertPond5Session(page);
  const input = await openDashboard(page);
  const paths = await stillWhole('pond5', filePaths, onLeftOut);
  if (paths.length === 0) return nothing;
  const names = paths.map((path) => basename(path));
  onLeaving?.({ complete: [], doubtful: names.slice(0, NEXT_IN_LINE) });
  await input.uploadFile(...paths.map((path) => resolve(path)));
  const result = await watchTransfer(names, () => readUploader(page, input), signal, onLeaving);
  if (result.failedNames.length > 0) log().warn(`Uppy transfer failures: ${result.failedNames.join(', ')}`);
  return result;
}

/**
 * `read` gives nothing while the uploader's state is unknown, and "gone" when its page is no more. What it said last then
 * still holds.
 */
export async function watchTransfer(
  names: readonly string[],
  read: () => Promise<UppyFile[] | 'gone' | undefined>,
  signal?: AbortSignal,
  onLeaving?: OnLeaving,
): Promise<UppyUploadResult> {
  let files: UppyFile[] = [];
  const named = (...wanted: (UppyFile['state'] | undefined)[]) => {
    const states = new Map(files.map(({ name, state }) => [nameKey(name), state]));
    return names.filter((name) => wanted.includes(states.get(nameKey(name))));
  };
  const nearlyThrough = (among: string[]) => {
    const far = files.filter(({ bytesSent, size }) => size && bytesSent >= size * NEARLY_ALL);
    const keys = new Set(far.map(({ name }) => nameKey(name)));
    return among.filter((name) => keys.has(nameKey(name)));
  };
  /** The most bytes that have moved between two looks. */
  let pace = 0;
  const mayGetThrough = (mostBytes = MOST_BYTES_UNSEEN) => {
    const left = new Map(files.map(({ name, size = 0, bytesSent }) => [nameKey(name), size - bytesSent]));
    let bytes = 0;
    const next = named('unfinished', undefined).slice(0, NEXT_IN_LINE);
    const unseen = next.filter((name) => {
      bytes += left.get(nameKey(name)) ?? 0;
      return bytes <= mostBytes;
    });
    return [...new Set([...nearlyThrough(named('failed', 'unfinished')), ...unseen])];
  };
  let idleFor = createAwakeClock(LONGEST_LOOK_MS);
  let isGone = false;
  do {
    const seen = await within(Infinity, read(), signal);
    if (seen.outcome !== 'done') break;
    if (seen.value === 'gone') {
      isGone = true;
      break;
    }
    if (seen.value && JSON.stringify(seen.value) !== JSON.stringify(files)) {
      pace = Math.max(pace, bytesOf(seen.value) - bytesOf(files));
      files = seen.value;
      idleFor = createAwakeClock(LONGEST_LOOK_MS);
      onLeaving?.({ complete: named('complete'), doubtful: mayGetThrough() });
    }
    if (files.length >= names.length && files.every(({ state }) => state !== 'unfinished')) break;
    if (idleFor() >= UPPY_COMPLETE_TIMEOUT_MS) break;
  } while ((await sleep(UPPY_POLL_INTERVAL_MS, signal)) === 'done');

  const completedNames = named('complete');
  const atEnd = () => (files.length === 0 ? [...names] : nearlyThrough(named('failed', 'unfinished')));
  // The page has ended some time after the last look, or will after a stop.
  const doubtful =
    isGone || signal?.aborted ? mayGetThrough(Math.max(3 * pace, USUAL_BYTES_UNSEEN)) : atEnd();
  onLeaving?.({ complete: completedNames, doubtful, isOver: true });
  return signal?.aborted
    ? { uploadedNames: completedNames, failedNames: named('failed'), completedNames }
    : {
        uploadedNames: named('complete', undefined),
        failedNames: named('failed', 'unfinished'),
        completedNames,
      };
}

function bytesOf(files: readonly UppyFile[]): number {
  return files.reduce((sum, { bytesSent }) => sum + bytesSent, 0);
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
      size?: number;
      meta?: { name?: string };
      error?: unknown;
      progress?: { uploadComplete?: boolean; bytesUploaded?: number | false };
    }[];
  };
};

/** Through an element of the page that got the files: another page has an uploader, too, and it knows of none. */
async function readUploader(page: Page, input: ElementHandle): Promise<UppyFile[] | 'gone' | undefined> {
  assertWindowOpen(page);
  return input
    .evaluate(() =>
      window.uppyInstance?.getFiles?.().map(
        ({ name, size, meta, error, progress }): UppyFile => ({
          name: String(name ?? meta?.name ?? ''),
          state: error ? 'failed' : progress?.uploadComplete ? 'complete' : 'unfinished',
          size: Number(size) || 0,
          bytesSent: Number(progress?.bytesUploaded) || 0,
        }),
      ),
    )
    .catch(async (error: unknown) => {
      if (!isOfGonePage(error)) return undefined;
      // Of a closed window, Chrome says so a moment later.
      await sleep(UPPY_POLL_INTERVAL_MS);
      assertWindowOpen(page);
      return 'gone' as const;
    });
}
