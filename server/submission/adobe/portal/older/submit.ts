/* The submit that predates the runs: one CSV for files that are delivered already. It checks and records nothing. */
import { readFile } from 'node:fs/promises';
import type { Page } from 'puppeteer-core';
import { ADOBE_SUBMIT_DISABLED_MESSAGE } from '../../../../../common/agencies/adobe';
import { errorText } from '../../../../lib/error-text';
import { sleep } from '../../../../lib/waits';
import { openSession } from '../../../browser/session';
import type { PageUpload } from '../batch-result';
import { listedUnder, tellCopies } from '../names';
import { setContentOptions } from '../page/content-options';
import { findSubmitButton, isSubmitDisabled, sendForModeration } from '../page/send';
import { selectTilesByContext } from '../page/tiles';
import {
  log,
  openUploadsPage,
  readPageUploads,
  reloadForTiles,
  saveWork,
  uploadCsv,
} from '../page/uploads-page';
import { adobeCloseBrowser, signInForUploads } from '../session/portal-browser';
import { isAtSignIn } from '../session/session-check';

interface AdobeSubmitOptions {
  csvPath?: string;
  aiGenerated?: boolean;
  /** The default. It prepares the first group, and stops before Submit. */
  dryRun?: boolean;
  headless?: boolean;
}

interface AdobeSubmitResult {
  success: boolean;
  imagesFound: number;
  imagesSubmitted: number;
  fileIdMap: Record<string, string>;
  /** These four belong to the routes' common answer, and are never filled here. */
  limitReached: boolean;
  imagesLimited: number;
  submittedNames: string[];
  limitedNames: string[];
  error?: string;
}

const MAX_WAIT_MS = 600_000;
const LOOK_EVERY_MS = 60_000;

/** Throws only when the browser does not start. */
export async function adobeSubmit(options: AdobeSubmitOptions): Promise<AdobeSubmitResult> {
  const { csvPath, headless } = options;
  const result: AdobeSubmitResult = {
    success: false,
    imagesFound: 0,
    imagesSubmitted: 0,
    fileIdMap: {},
    limitReached: false,
    imagesLimited: 0,
    submittedNames: [],
    limitedNames: [],
  };
  const mode = headless ? 'headless' : 'visible';
  const session = await openSession({ agency: 'adobe', flow: 'legacy-submit', mode });
  try {
    const outstanding = new Set(csvPath ? namesInCsv(await readFile(csvPath, 'utf8')) : []);
    await signInForUploads(session);
    const { page } = session;
    await sleep(2000);
    if (csvPath) {
      await uploadCsv(page, csvPath);
      await sleep(2000);
      await reloadForTiles(page);
      await sleep(2000);
    }
    result.imagesFound = (await waitForImages(page, outstanding)).length;
    if (result.imagesFound === 0) throw new Error('No images found on portal');
    await submitGroups(page, outstanding, options, result);
    result.success = true;
    log(`All batches complete. Total submitted: ${result.imagesSubmitted}`);
  } catch (error) {
    result.error = errorText(error);
    log(`Error: ${result.error}`);
  } finally {
    await adobeCloseBrowser(session);
  }
  return result;
}

/** The first cell of every row below the header. A quoted cell may hold commas and line breaks. */
export function namesInCsv(csv: string): string[] {
  const rows = [...csv.matchAll(/^(?:"((?:[^"]|"")*)"|([^,\r\n]+))(?:"[^"]*"|[^\r\n])*/gm)];
  return rows.slice(1).flatMap(([, quoted, bare]) => quoted?.replaceAll('""', '"') || bare || []);
}

async function waitForImages(page: Page, expected: ReadonlySet<string>): Promise<PageUpload[]> {
  for (let waitedMs = 0; expected.size > 0 && !isAtSignIn(page); waitedMs += LOOK_EVERY_MS) {
    const matches = listedUnder(expected, (await readPageUploads(page)) ?? []);
    if (matches.length > 0 || waitedMs >= MAX_WAIT_MS) return matches;
    log(
      `0 matches on portal, ${expected.size} expected. Waiting… (${(MAX_WAIT_MS - waitedMs) / 1000}s remaining)`,
    );
    await sleep(LOOK_EVERY_MS);
    await reloadForTiles(page);
    await sleep(3000);
  }
  return [];
}

async function submitGroups(
  page: Page,
  outstanding: Set<string>,
  { aiGenerated = false, dryRun = true }: AdobeSubmitOptions,
  result: AdobeSubmitResult,
): Promise<void> {
  const content = { aiGenerated, editorial: false, illustration: false, hasVideo: false, hasRelease: false };
  for (let number = 1; ; number++) {
    const matched = listedUnder(outstanding, (await readPageUploads(page)) ?? []);
    if (matched.length === 0) return log(`Batch ${number}: No more matches on page 1, exiting loop`);
    // Nobody knows how often these were sent. A second tile of a name may be the user's own, so none is deleted.
    const { own: kept } = tellCopies(matched, outstanding);
    const selected = await selectTilesByContext(
      page,
      kept.map(({ id }) => id),
    );
    const group = kept.filter(({ id }) => selected.has(id));
    if (group.length === 0) return log(`Batch ${number}: Could not select any tiles, exiting loop`);

    await setContentOptions(page, content, () => {});
    await saveWork(page);
    const button = await findSubmitButton(page);
    if (!button) throw new Error('Submit button not found');
    if (!dryRun) {
      if (await isSubmitDisabled(button)) throw new Error(ADOBE_SUBMIT_DISABLED_MESSAGE);
      await sendForModeration(page, button, { step() {} });
    }

    result.imagesSubmitted += group.length;
    for (const { originalName, id } of group) {
      result.fileIdMap[originalName] = id;
      outstanding.delete(originalName);
    }
    if (dryRun || outstanding.size === 0) return;
    await openUploadsPage(page);
    await sleep(5000);
  }
}
