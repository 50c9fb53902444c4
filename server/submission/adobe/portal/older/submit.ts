/* The submit that predates the runs: one CSV for files that are delivered already. It checks and records nothing. */
import { readFile } from 'node:fs/promises';
import type { Page } from 'puppeteer-core';
import { ADOBE_SUBMIT_DISABLED_MESSAGE } from '../../../../../common/agencies/adobe';
import { ABORTED_ERROR } from '../../../../../common/jobs/history';
import { errorText } from '../../../../lib/error-text';
import { isLoginPage } from '../../../browser/login-page';
import { openSession } from '../../../browser/session';
import type { PageUpload, StepReporter } from '../batch-result';
import { listedUnder } from '../names';
import { OPTION_STEPS, setContentOptions } from '../page/content-options';
import { findSubmitButton, isSubmitDisabled, sendForModeration } from '../page/send';
import { removeSurplusDuplicates, selectTilesByContext } from '../page/tiles';
import {
  log,
  openUploadsPage,
  pause,
  readPageUploads,
  reloadForTiles,
  saveWork,
  uploadCsv,
} from '../page/uploads-page';
import { adobeCloseBrowser, signInForUploads } from '../session/portal-browser';

interface AdobeSubmitOptions {
  csvPath?: string;
  /** The names in the CSV unless given. */
  expectedFiles?: readonly string[];
  aiGenerated?: boolean;
  editorial?: boolean;
  illustration?: boolean;
  /** The default. It prepares the first group, and stops before Submit. */
  dryRun?: boolean;
  headless?: boolean;
  onStep?: StepReporter;
  onBatchComplete?(group: {
    success: true;
    imagesSubmitted: number;
    fileIdMap: Record<string, string>;
  }): unknown;
  signal?: AbortSignal;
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
  const { csvPath, expectedFiles = [], headless, signal, onStep } = options;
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
  if (signal?.aborted) return { ...result, error: ABORTED_ERROR };
  const mode = headless ? 'headless' : 'visible';
  const session = await openSession({ agency: 'adobe', flow: 'legacy-submit', mode, signal });
  try {
    const needsNames = csvPath && expectedFiles.length === 0;
    const outstanding = new Set(needsNames ? namesInCsv(await readFile(csvPath, 'utf8')) : expectedFiles);
    await signInForUploads(session, onStep);
    const { page } = session;
    await pause(2000, signal);
    if (csvPath) {
      onStep?.('upload-csv', 'Uploading CSV to portal…');
      await uploadCsv(page, csvPath);
      await pause(2000, signal);
      await reloadForTiles(page);
      await pause(2000, signal);
    }
    onStep?.('wait-images', `Waiting for images on portal (${outstanding.size} expected)…`);
    result.imagesFound = (await waitForImages(page, outstanding, options)).length;
    if (result.imagesFound === 0) throw new Error('No images found on portal');
    await submitGroups(page, outstanding, options, result);
    result.success = true;
    log(`All batches complete. Total submitted: ${result.imagesSubmitted}`);
  } catch (error) {
    result.error = signal?.aborted ? ABORTED_ERROR : errorText(error);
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

async function waitForImages(
  page: Page,
  expected: ReadonlySet<string>,
  { signal, onStep }: AdobeSubmitOptions,
): Promise<PageUpload[]> {
  for (let waitedMs = 0; expected.size > 0 && !isLoginPage(page.url()); waitedMs += LOOK_EVERY_MS) {
    const listed = (await readPageUploads(page)) ?? [];
    const matches = listedUnder(expected, listed);
    onStep?.('wait-images', `Images on portal: ${matches.length}/${expected.size}/${listed.length}`);
    if (matches.length > 0 || waitedMs >= MAX_WAIT_MS) return matches;
    log(
      `0 matches on portal, ${expected.size} expected. Waiting… (${(MAX_WAIT_MS - waitedMs) / 1000}s remaining)`,
    );
    await pause(LOOK_EVERY_MS, signal);
    await reloadForTiles(page);
    await pause(3000, signal);
  }
  return [];
}

async function submitGroups(
  page: Page,
  outstanding: Set<string>,
  options: AdobeSubmitOptions,
  result: AdobeSubmitResult,
): Promise<void> {
  const {
    aiGenerated = false,
    editorial = false,
    illustration = false,
    dryRun = true,
    signal,
    onStep,
  } = options;
  const content = { aiGenerated, editorial, illustration, hasVideo: false, hasRelease: false };
  for (let number = 1; ; number++) {
    const step: StepReporter = (key, message) => onStep?.(key, `Batch ${number}: ${message}`);
    step('read-context', 'Reading portal data…');
    const matched = listedUnder(outstanding, (await readPageUploads(page)) ?? []);
    if (matched.length === 0) return log(`Batch ${number}: No more matches on page 1, exiting loop`);
    // No same-name check was made, so a second tile of a name may be the user's own: none is deleted.
    const kept = await removeSurplusDuplicates(page, matched, { dryRun, onStep, cleanChecked: new Set() });
    step('select-all', `Selecting ${kept.length} images…`);
    const selected = await selectTilesByContext(
      page,
      kept.map(({ id }) => id),
    );
    const group = kept.filter(({ id }) => selected.has(id));
    if (group.length === 0) return log(`Batch ${number}: Could not select any tiles, exiting loop`);

    await setContentOptions(page, content, (option) => step('set-release', OPTION_STEPS[option]));
    step('save', 'Refreshing categories and saving…');
    await saveWork(page, signal);
    step('find-submit', 'Looking for submit button…');
    const button = await findSubmitButton(page);
    if (!button) throw new Error('Submit button not found');
    if (dryRun) onStep?.('find-submit', `DRY RUN Batch ${number}: Submit button found — not clicking.`);
    else if (await isSubmitDisabled(button)) throw new Error(ADOBE_SUBMIT_DISABLED_MESSAGE);
    else await sendForModeration(page, button, { step, signal });

    const fileIdMap = Object.fromEntries(group.map(({ originalName, id }) => [originalName, id]));
    await options.onBatchComplete?.({ success: true, imagesSubmitted: group.length, fileIdMap });
    result.imagesSubmitted += group.length;
    Object.assign(result.fileIdMap, fileIdMap);
    for (const { originalName } of group) outstanding.delete(originalName);
    if (dryRun || outstanding.size === 0) return;
    step('navigate', 'Reloading uploads page for next batch…');
    await openUploadsPage(page);
    await pause(5000, signal);
  }
}
