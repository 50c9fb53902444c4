/* Selecting and deleting the tiles of the uploads page, always by file id: one name can stand for several files. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { sleep } from '../../../../lib/waits';
import { safeGoto } from '../../../browser/navigation';
import type { DomParent } from '../../../browser/page-dom';
import { pressHandle } from '../../../browser/page-steps';
import type { CleanupTarget, DeletionGate, PageUpload, StepReporter } from '../batch-result';
import { planSurplusTiles } from '../own-tiles';
import { ADOBE_TILE_PRESENCE_SELECTOR, PORTAL_URLS } from '../urls';
import { log, readPageUploads, waitForElement } from './uploads-page';

declare const document: DomParent;
declare const MouseEvent: new (type: string, init: { bubbles: boolean; ctrlKey: boolean }) => unknown;

const DELETE_BUTTON = 'button[data-t="asset-sidebar-delete-asset-button"]';
const CONFIRM_DELETE_BUTTON = 'button[data-t="delete-all-assets-confirmation-CTA"]';
const DRAWN_MS = 5000;

/** Replaces the selection, and gives the ids that it clicked: a tile that is not drawn cannot be. */
export async function selectTilesByContext(page: Page, targetIds: Iterable<string>): Promise<Set<string>> {
  const wanted = [...targetIds];
  const clicked = await page.evaluate(clickTilesInPage, ADOBE_TILE_PRESENCE_SELECTOR, wanted);
  log(`Selected ${clicked.length} of ${wanted.length} tiles by id`);
  return new Set(clicked);
}

/** Whether the confirmation was pressed. Never throws. */
async function deleteSelectedTiles(page: Page): Promise<boolean> {
  const press = async (selector: string, waitMs: number, whenMissing: string) => {
    const button = await waitForElement(page, selector, DRAWN_MS);
    if (!button) {
      log(whenMissing);
      return false;
    }
    await pressHandle(button);
    await sleep(waitMs);
    return true;
  };
  try {
    const isDeleted =
      (await press(DELETE_BUTTON, 1500, 'Delete button not found — tiles may not be selected')) &&
      (await press(CONFIRM_DELETE_BUTTON, 3000, 'Delete confirmation dialog not found'));
    if (isDeleted) log('Delete confirmed — tiles removed from portal');
    return isDeleted;
  } catch (error) {
    log(`Delete tiles failed: ${errorText(error)}`);
    return false;
  }
}

/** Gives the ids that it removed. */
export async function cleanupFailedTiles(
  page: Page,
  targets: readonly CleanupTarget[],
  { dryRun, signal, onStep }: { dryRun?: boolean; signal?: AbortSignal; onStep?: StepReporter } = {},
): Promise<string[]> {
  const none = (why: string) => {
    log(why);
    return [];
  };
  const count = targets.length;
  if (count === 0) return [];
  if (dryRun) return none(`Cleanup of ${count} tile(s) skipped — dry run: not deleting`);
  const stopped = `Cleanup of ${count} tile(s) skipped — run stopped`;
  if (signal?.aborted) return none(stopped);

  onStep?.('cleanup', `Cleaning up ${count} failed tiles from portal…`);
  log(`Cleanup: removing ${count} failed tiles by id`);
  await safeGoto(page, PORTAL_URLS.uploads);
  if ((await sleep(3000, signal)) === 'stopped') return none(stopped);
  const listed = await readPageUploads(page);
  if (!listed) return none('Cleanup: the uploads page could not be read');
  const present = targets.map(({ id }) => id).filter((id) => listed.some((upload) => upload.id === id));
  if (present.length === 0)
    return none("Cleanup: none of the batch's own tiles is on the portal — already gone");

  const selected = await selectTilesByContext(page, present);
  if (selected.size === 0) return none('Cleanup: could not select any tiles');
  if (!(await deleteSelectedTiles(page))) return [];
  onStep?.('cleanup', `Removed ${selected.size} failed tiles from portal`);
  log(`Cleanup: removed ${selected.size} tiles`);
  return [...selected];
}

/** Never throws. */
export async function removeSurplusDuplicates(
  page: Page,
  surplus: readonly PageUpload[],
  options: DeletionGate & { onStep?: StepReporter },
): Promise<void> {
  const { deleteIds, logOnlyNames } = planSurplusTiles(surplus, options);
  if (logOnlyNames.length > 0) {
    log(`Extra tiles left on Adobe for ${logOnlyNames.join(', ')} — their same-name check was not clean`);
  }
  if (deleteIds.length === 0) return;

  const names = new Set(surplus.filter(({ id }) => deleteIds.includes(id)).map((tile) => tile.originalName));
  const found = `Duplicate portal tiles for ${[...names].join(', ')}`;
  log(`${found} — ${deleteIds.length} surplus${options.dryRun ? ' (dry run: not deleting)' : ''}`);
  options.onStep?.('dedupe', `${found} — removing ${deleteIds.length} surplus`);
  if (options.dryRun) return;

  const goOn = (trouble: string) => log(`${trouble} — continuing with keepers only`);
  try {
    if ((await selectTilesByContext(page, deleteIds)).size === 0) goOn('Surplus tiles not selectable');
    else if (!(await deleteSelectedTiles(page))) goOn('Surplus tile deletion failed');
  } catch (error) {
    goOn(`Surplus deletion error: ${errorText(error)}`);
  }
}

function clickTilesInPage(selector: string, ids: string[]): string[] {
  const clicked: string[] = [];
  for (const tile of document.querySelectorAll(selector)) {
    const id = /_F_(\d{10})_/.exec(tile.querySelector('img')?.src ?? '')?.[1];
    if (!id || !ids.includes(id)) continue;
    tile.dispatchEvent(new MouseEvent('click', { bubbles: true, ctrlKey: clicked.length > 0 }));
    clicked.push(id);
  }
  return clicked;
}
