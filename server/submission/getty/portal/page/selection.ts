/* Selects what is ready to submit, and takes single files out again. */
import type { Page } from 'puppeteer-core';
import { sleep } from '../../../../lib/waits';
import type { DomParent } from '../../../browser/page-dom';
import { waitForCountStable, waitUntil } from '../../../browser/page-steps';
import { sameNameKey } from '../../../core/same-name/same-name-guard';
import { logAs } from '../log';
import { CARD_SEL } from '../selectors';
import { assertNotSignedOut } from '../urls';
import { type BatchPage, countMatches, MARKS_SETTLE_MS, type RunBatch, reloadCards } from './steps';
import { classOf, namesOf, ownAmong, readTiles, type Tile, type TileInfo, toggleTiles } from './tiles';

const MEDIA_NAME = /\.(jpe?g|png|tiff?|mp4|mov|avi|mkv)$/i;

const log = logAs('getty-submit');
const logStep = (line: string) => log(`[refreshAndSelectAll] ${line}`);

declare const document: DomParent;

/** Reloads, selects the run's tiles that are ready, and lists them. */
export async function refreshAndSelectAll(
  batch: RunBatch,
  signal?: AbortSignal,
  mayFilter = true,
): Promise<TileInfo[]> {
  const { page } = batch;
  logStep('Step 0: Reloading page…');
  if (!(await reloadCards(batch, signal))) logStep('Page reload timed out — continuing anyway');
  assertNotSignedOut(page.url());
  logStep(`After reload: ${await countMatches(page, CARD_SEL)} cards in DOM`);

  await waitForCountStable(page, CARD_SEL, { signal });
  const all = await readTiles(batch);
  const canFilter = mayFilter && ownAmong(batch, all, 'name').length === all.length;
  const byLabels = canFilter && (await filterToReady(page, signal)) && (await selectAll(batch, signal));
  const tiles = byLabels ? await readTiles(batch) : await selectByMarker(batch, signal);
  // The filtered list is late. Getty may refuse all for the sake of one that is not ready.
  if (byLabels && tiles.some((tile) => !['ready', 'other'].includes(classOf(tile)))) return [];

  logStep('Step 5: Extracting filenames and IDs…');
  const entries = tiles.flatMap(({ texts }) => {
    const filename = texts.find((text) => MEDIA_NAME.test(text));
    const id = texts.find((text) => text.startsWith('ID:'))?.replace(/^ID:\s*/, '');
    return filename && id ? [{ filename, id }] : [];
  });
  const listed = entries.map(({ filename, id }) => `${filename}(${id})`).join(', ');
  logStep(`Done: ${tiles.length} cards, ${entries.length} with filename+ID, files=[${listed}]`);
  return entries;
}

/** Gives those that were not found, which may still be selected. */
export async function deselectByFilename(batch: BatchPage, names: readonly string[]): Promise<string[]> {
  if (names.length === 0) return [];
  const asked = new Set(names.map(sameNameKey));
  const chosen = (await readTiles(batch)).filter(
    (tile) => tile.selected && asked.has(sameNameKey(tile.name)),
  );
  await toggleTiles(batch.page, chosen);
  const stillSelected = new Set((await selectedNames(batch)).map(sameNameKey));
  const deselected = namesOf(chosen).filter((name) => !stillSelected.has(sameNameKey(name)));
  const dropped = new Set(deselected.map(sameNameKey));
  const notFound = names.filter((name) => !dropped.has(sameNameKey(name)));
  log(
    `deselectByFilename: asked=${names.length}, dropped=${deselected.length}, notFound=[${notFound.join(', ')}]`,
  );
  return notFound;
}

/** An empty text for each selected tile that shows no name. */
export async function selectedNames(batch: BatchPage): Promise<string[]> {
  return (await readTiles(batch)).filter(({ selected }) => selected).map(({ name }) => name);
}

/** False when a label is missing, as in any language but English. */
async function filterToReady(page: Page, signal?: AbortSignal): Promise<boolean> {
  logStep('Step 1: Opening Search and filter panel…');
  const opened = await page.evaluate(clickButtonInPage, 'Search and filter', false);
  logStep(`Step 1 result: ${opened ? 'filter-panel-opened' : 'filter-panel-NOT-FOUND'}`);

  logStep("Step 2: Waiting for 'Ready to submit' checkbox…");
  const wait = { timeout: 5000, label: 'wait-for-ready-checkbox', signal };
  if (opened) await waitUntil(() => page.evaluate(readyBoxInPage, false), wait);
  const box = await page.evaluate(readyBoxInPage, true);
  logStep(`Step 2 result: ${box ?? 'ready-checkbox-NOT-FOUND'}`);
  if (!box) return false;

  // "Select all" selects nothing while the grid is being drawn anew.
  logStep('Step 3: Waiting for filtered grid to settle…');
  logStep(`Step 3: grid settled at ${await waitForCountStable(page, CARD_SEL, { signal })} card(s)`);
  await sleep(500, signal);
  logStep(`After filter: ${await countMatches(page, CARD_SEL)} cards visible`);
  return true;
}

async function selectAll(batch: BatchPage, signal?: AbortSignal): Promise<boolean> {
  logStep('Step 4: Clicking Select all…');
  const clicked = await batch.page.evaluate(clickButtonInPage, 'Select all', true);
  logStep(`Step 4 result: ${clicked ? 'select-all-clicked' : 'select-all-NOT-FOUND'}`);
  if (!clicked) return false;
  const shows = async () => {
    const tiles = await readTiles(batch);
    return tiles.length === 0 || tiles.some(({ selected }) => selected);
  };
  await waitUntil(shows, { timeout: 5000, label: 'wait-for-selection-applied', signal });
  return true;
}

/** Slower, but the same in every language, and leaves out what is the user's. */
async function selectByMarker(batch: RunBatch, signal?: AbortSignal): Promise<Tile[]> {
  const { page } = batch;
  await sleep(MARKS_SETTLE_MS, signal);
  const own = ownAmong(batch, await readTiles(batch), 'name');
  const ready = own.filter((tile) => classOf(tile) === 'ready');
  logStep(`Selecting ${ready.length} ready tile(s) one by one`);
  const unselected = ready.filter(({ selected }) => !selected);
  await toggleTiles(page, unselected);
  return ready;
}

function clickButtonInPage(label: string, exactly: boolean): boolean {
  const button = [...document.querySelectorAll('button')].find(({ textContent }) =>
    exactly ? textContent.trim() === label : textContent.includes(label),
  );
  button?.click();
  return button !== undefined;
}

/** What was found, in the words of the log. */
function readyBoxInPage(tick: boolean): string | null {
  for (const box of document.querySelectorAll('input[type="checkbox"]')) {
    const label = (box.closest('label') ?? box.parentElement)?.textContent ?? '';
    if (!label.includes('Ready to submit')) continue;
    const count = /Ready to submit\s*\((\d+)\)/.exec(label)?.[1] ?? '?';
    if (box.checked) return `ready-checkbox-already-checked(${count})`;
    if (tick) box.click();
    return `ready-checkbox-checked(${count})`;
  }
  return null;
}
