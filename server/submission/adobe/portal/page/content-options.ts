/*
 * The content type of the selected tiles. These controls change without notice, so each has a fallback, and one
 * that cannot be set only leaves a warning: `assertContentTypeApplied` is what stops a chunk.
 */
import type { Page } from 'puppeteer-core';
import { pollUntil, sleep } from '../../../../lib/waits';
import type { DomParent } from '../../../browser/page-dom';
import type { BatchInfo } from '../batch-info';
import {
  ADOBE_FILE_TYPE_ILLUSTRATIONS,
  resolveAdobeContentTypeAssertion,
  toAdobeContentType,
} from '../content-flags';
import { checkByLabel, waitAndEnsureCheckbox } from './checkboxes';
import { clickIfExists, log, SEL } from './uploads-page';

declare const document: DomParent;

type ContentOptions = Pick<
  BatchInfo,
  'aiGenerated' | 'editorial' | 'illustration' | 'hasVideo' | 'hasRelease'
>;

export const OPTION_STEPS = {
  illustration: 'Setting illustration file type…',
  ai: 'Setting AI generated flags…',
  editorial: 'Setting editorial flag…',
  noRelease: 'Setting release: No…',
} as const;

const TRIES = { everyMs: 500, timeoutMs: 10_000 };

/** The portal offers neither the file type nor the editorial mark for video. */
export async function setContentOptions(
  page: Page,
  batch: ContentOptions,
  announce: (option: keyof typeof OPTION_STEPS) => void,
): Promise<void> {
  if (batch.illustration && !batch.hasVideo) {
    announce('illustration');
    await setIllustrationOptions(page);
  }
  if (batch.aiGenerated) {
    announce('ai');
    await setAiGeneratedOptions(page);
  } else if (batch.editorial && !batch.hasVideo) {
    announce('editorial');
    await setEditorialOptions(page, batch);
  } else {
    announce('noRelease');
    await maybeSetNoReleaseOptions(page, batch);
  }
}

export async function assertContentTypeApplied(
  page: Page,
  batch: Pick<BatchInfo, 'contentType' | 'hasVideo'>,
): Promise<{ ok: boolean; reason: string }> {
  const { ai, editorial, fileType } = await page.evaluate(readOptionsInPage, SEL);
  const ofBox = (name: string, isChecked: boolean | null) => {
    if (isChecked === null) return { ok: false, reason: `${name} checkbox not found on portal` };
    return { ok: isChecked, reason: `${name} checkbox ${isChecked ? 'verified checked' : 'is NOT checked'}` };
  };
  switch (resolveAdobeContentTypeAssertion(toAdobeContentType(batch.contentType), batch.hasVideo)) {
    case 'ai-checked':
      return ofBox('AI-generated', ai);
    case 'editorial-checked':
      return ofBox('Editorial', editorial);
    case 'file-type-illustrations':
      if (fileType === null) return { ok: false, reason: 'File type control not found on portal' };
      return /illustration/i.test(fileType)
        ? { ok: true, reason: `File type verified: ${fileType}` }
        : { ok: false, reason: `File type is "${fileType || '?'}", expected Illustrations` };
    default:
      return ai
        ? { ok: false, reason: 'Unexpected AI-generated flag set for non-AI batch' }
        : { ok: true, reason: 'No content-type flag set (as expected)' };
  }
}

/** One answer for the whole selection would override the releases that the CSV gave each row. */
async function maybeSetNoReleaseOptions(page: Page, { hasRelease }: ContentOptions): Promise<void> {
  if (hasRelease) log('Skipping No Release click — batch ships per-row Releases via CSV');
  else await setNoReleaseOptions(page);
}

async function setNoReleaseOptions(page: Page): Promise<void> {
  await sleep(1000);
  const isClicked =
    (await clickIfExists(page, SEL.noRelease, 'No release')) ||
    (await clickIfExists(page, SEL.noReleaseAlt, 'No release')) ||
    (await page.evaluate(clickNoReleaseInPage));
  if (!isClicked) log('WARNING: "No" for people and property was not found');
}

async function setAiGeneratedOptions(page: Page): Promise<void> {
  const isSet =
    (await waitAndEnsureCheckbox(page, SEL.aiCheckbox, 'AI generated')) ||
    (await checkByLabel(page, 'generative AI'));
  if (!isSet) log('WARNING: AI generated checkbox not set (primary selector + fallback both failed)');
  if (!(await waitAndEnsureCheckbox(page, SEL.fictionalCheckbox, 'Fictional'))) {
    log('WARNING: Fictional checkbox not found after retries');
  }
}

async function setIllustrationOptions(page: Page): Promise<void> {
  const start = Date.now();
  const opened = await pollUntil(() => page.evaluate(openFileTypeInPage, SEL.fileType), TRIES);
  if (opened.outcome !== 'done')
    return log('WARNING: File type dropdown not found — illustration type not set');
  log(`Opened File type dropdown after ${Date.now() - start}ms`);
  await sleep(500);
  const isChosen = await page.evaluate(
    chooseIllustrationsInPage,
    SEL.fileType,
    ADOBE_FILE_TYPE_ILLUSTRATIONS,
  );
  log(isChosen ? 'Chose the file type Illustrations' : 'WARNING: "Illustrations" option not found');
}

async function setEditorialOptions(page: Page, batch: ContentOptions): Promise<void> {
  // The box shows only once the releases are answered.
  await maybeSetNoReleaseOptions(page, batch);
  await sleep(2000);
  const byLabel = await pollUntil(() => checkByLabel(page, 'This is Illustrative Editorial content'), TRIES);
  if (byLabel.outcome === 'done') return log('Editorial: true');
  if (!(await waitAndEnsureCheckbox(page, SEL.editorialCheckbox, 'Editorial'))) {
    log('WARNING: Editorial checkbox not found after retries');
  }
}

function clickNoReleaseInPage(): boolean {
  const buttons = document.querySelectorAll('div[data-t="content-tagger-releases-area"] span[role="button"]');
  const no = [...buttons].find((button) => button.textContent.trim() === 'No');
  no?.click();
  return no !== undefined;
}

function openFileTypeInPage(select: string): boolean {
  const labelled = [...document.querySelectorAll('label')]
    .filter((label) => label.textContent.includes('File type'))
    .map((label) => label.closest('[class*="spectrum-Field"]') ?? label.parentElement);
  for (const field of [
    document.querySelector(select)?.closest('[class*="spectrum-Dropdown"]'),
    ...labelled,
  ]) {
    const trigger = field?.querySelector('button[aria-haspopup="listbox"]') ?? field?.querySelector('button');
    trigger?.click();
    if (trigger) return true;
  }
  return false;
}

function chooseIllustrationsInPage(selector: string, value: number): boolean {
  const options = [...document.querySelectorAll('[role="option"], li')];
  const option = options.find((one) => one.textContent.trim() === 'Illustrations');
  option?.click();
  if (option) return true;
  const select = document.querySelector(selector);
  if (!select) return false;
  select.value = String(value);
  select.dispatchEvent(new Event('change', { bubbles: true }));
  return true;
}

/** Null for a control that is not there. */
function readOptionsInPage(sel: typeof SEL) {
  const labels = [...document.querySelectorAll('label')];
  const label = labels.find((one) => one.textContent.includes('Illustrative Editorial'));
  const editorial =
    document.querySelector(sel.editorialCheckbox) ?? label?.querySelector('input[type="checkbox"]');
  const select = document.querySelector(sel.fileType);
  return {
    ai: document.querySelector(sel.aiCheckbox)?.checked ?? null,
    editorial: editorial?.checked ?? null,
    fileType: select && (select.selectedOptions[0]?.textContent.trim() ?? ''),
  };
}
