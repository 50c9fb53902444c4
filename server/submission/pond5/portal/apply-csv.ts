/* The real form is worked: a request of our own would be redirected to the empty form, and never see the result. */
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { getAppDataDir } from '../../../lib/app-data-dir';
import { pollUntil } from '../../../lib/waits';
import type { DomDocument } from '../../browser/page-dom';
import { jsClick } from '../../browser/page-steps';
import { recordAgencyReply } from '../../recorder/recorder';
import { nameKey } from './listing';
import { log } from './log';
import {
  assertPond5Session,
  assertWindowOpen,
  obstacleIn,
  openWholePage,
  readPond5LoginDomState,
} from './session-check';
import { NEEDS_EDITS_STATUS, POND5_APPLY_CSV_URL } from './urls';

declare const document: DomDocument;
declare const window: { __cvoApplyStamp?: true };

export const MAX_APPLY_CSV_BYTES = 5 * 1024 * 1024;
const APPLY_RESULT_TIMEOUT_MS = 180_000;
const RESULT_POLL_MS = 1000;
const APPLY_COMMAND_DRY_RUN = 'Only list files found';
const APPLY_COMMAND_APPLY = 'Apply data to files';

const FORM = {
  status: 'select[name="status"]',
  command: 'select[name="command"]',
  dateFormat: 'select[name="date_format"]',
  options: ['case_insensitive', 'promiscuous', 'truncate_keywords', 'truncate_name'],
  file: 'input[name="csv_file"]',
  submit: 'input[name="submit"]',
} as const;

const NO_FORM = 'Pond5 did not show its Apply CSV form. Try Apply CSV later.';
const RESULT_PHRASE = /took\s+[\d.]+\s+seconds|Updated\s+\d+\s+clip|No rows to update/i;

export interface ApplyCsvResult {
  dryRunMatches: number;
  /** Null when Pond5 names no count. */
  updated: number | null;
  success: boolean;
}

/** A dry run first, and the real one only when Pond5 finds any of the files. Doing it again only overwrites. */
export async function applyCsvOnPage(
  page: Page,
  csv: string,
  filenames: readonly string[],
): Promise<ApplyCsvResult> {
  if (Buffer.byteLength(csv) > MAX_APPLY_CSV_BYTES) {
    throw new Error(`Pond5 Apply-CSV file exceeds ${MAX_APPLY_CSV_BYTES} bytes — split the batch`);
  }
  // Some browsers do not see the system's temporary folder.
  const csvPath = join(getAppDataDir(), `pond5-apply-${process.pid}-${Date.now()}.csv`);
  const submit = async (command: string, step: string) => {
    const body = await submitApplyForm(page, command, csvPath);
    recordAgencyReply({
      agency: 'pond5',
      step,
      method: 'PAGE',
      url: POND5_APPLY_CSV_URL,
      status: null,
      body,
    });
    return body;
  };
  try {
    await writeFile(csvPath, csv, { flag: 'wx', mode: 0o600 });
    const dryRunMatches = countDryRunMatches(
      await submit(APPLY_COMMAND_DRY_RUN, 'apply-csv-dry-run'),
      filenames,
    );
    log().info(`pond5 apply_csv dry-run matched ${dryRunMatches}/${filenames.length} file(s)`);
    if (dryRunMatches === 0) return { dryRunMatches, updated: null, success: false };

    const { updated, success } = parseApplyResult(await submit(APPLY_COMMAND_APPLY, 'apply-csv-result'));
    log().info(`pond5 apply_csv result: success=${success}, updated=${updated ?? '?'}`);
    return { dryRunMatches, updated, success };
  } finally {
    await rm(csvPath, { force: true }).catch(() => {});
  }
}

function countDryRunMatches(text: string, filenames: readonly string[]): number {
  const shown = nameKey(text);
  return filenames.filter((name) => shown.includes(nameKey(name))).length;
}

/** Pond5 prints one line for each clip, so only the sum is the count. */
export function parseApplyResult(text: string): Omit<ApplyCsvResult, 'dryRunMatches'> {
  const counts = [...text.matchAll(/Updated\s+(\d+)\s+clip/gi)].map(([, count]) => Number(count));
  const updated = counts.length > 0 ? counts.reduce((sum, count) => sum + count) : null;
  return { updated, success: updated !== null || /Operation was successful/i.test(text) };
}

/** Gives the text of the page that follows. */
async function submitApplyForm(page: Page, command: string, csvPath: string): Promise<string> {
  await openWholePage(page, POND5_APPLY_CSV_URL, FORM.command);
  await assertPond5Session(page);
  if (!(await page.$(FORM.command))) throw new Error(NO_FORM);
  await setControls(page, command);
  const attached = await attach(page, csvPath);
  log().info(`pond5 apply_csv submitting command="${command}", file="${attached}"`);
  await page.evaluate(() => {
    window.__cvoApplyStamp = true;
  });
  // The navigation may take the click's answer with it.
  await jsClick(page, FORM.submit).catch(() => {});

  // Fresh reads: one wait inside the page would die with the navigation.
  const result = await pollUntil(() => readResult(page), {
    everyMs: RESULT_POLL_MS,
    timeoutMs: APPLY_RESULT_TIMEOUT_MS,
  });
  if (result.outcome !== 'done') throw new Error('Pond5 apply_csv result did not appear within the timeout');
  return result.value;
}

async function setControls(page: Page, command: string): Promise<void> {
  await page.select(FORM.status, String(NEEDS_EDITS_STATUS));
  await page.select(FORM.command, command);
  await page.select(FORM.dateFormat, 'mm/dd/yy');
  const chosen = await page.evaluate((form) => {
    for (const name of form.options) {
      const box = document.querySelector(`input[type="checkbox"][name="${name}"]`);
      if (box && !box.checked) box.click();
    }
    return [form.status, form.command].map((list) => document.querySelector(list)?.value).join(': ');
  }, FORM);
  // Without a command Pond5 ignores the file, and says nothing. Of another status are clips that are on sale.
  const wanted = `${NEEDS_EDITS_STATUS}: ${command}`;
  if (chosen !== wanted)
    throw new Error(`Pond5 apply_csv command not set (want "${wanted}", got "${chosen}")`);
}

async function attach(page: Page, csvPath: string): Promise<string> {
  const input = await page.$(FORM.file);
  if (!input) throw new Error('Pond5 apply_csv file input not found');
  await input.uploadFile(csvPath);
  const name = await page.evaluate((file) => document.querySelector(file)?.files?.[0]?.name, FORM.file);
  if (!name) throw new Error('Pond5 apply_csv file did not attach to the form');
  return name;
}

async function readResult(page: Page): Promise<string | undefined> {
  assertWindowOpen(page);
  const seen = await page
    .evaluate(() => ({
      isForm: window.__cvoApplyStamp === true,
      readyState: document.readyState,
      // biome-ignore lint/performance/useDomNodeTextContent: scripts and hidden parts are no result
      text: document.body?.innerText ?? '',
    }))
    .catch(() => undefined);
  if (!seen) return;
  // Half a page would give half the count.
  if (RESULT_PHRASE.test(seen.text) && seen.readyState !== 'loading') return seen.text;
  const obstacle = obstacleIn(await readPond5LoginDomState(page));
  if (obstacle) throw obstacle;
  if (!seen.isForm && seen.readyState === 'complete') return seen.text;
}
