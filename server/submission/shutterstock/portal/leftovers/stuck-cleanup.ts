/* The only code that deletes on the portal. The awaiting list decides and proves; the page is only for clicking. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { sleep } from '../../../../lib/waits';
import { isLoginPage } from '../../../browser/login-page';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { LIST_LAG_MS, readAwaitingList } from '../awaiting-read';
import type { OnStep } from '../batch-result';
import { log } from '../log';
import { groupByNameKey, idOf, mediaTypeOf, type NamedRecord } from '../media';
import {
  ANSWERED_WITH_LOGIN,
  clickMatchingCheckboxes,
  openNotSubmittedPage,
  readCardNames,
  tickCards,
} from '../page/cards';
import { pressDelete } from '../page/controls';
import { without } from './rules';

/**
 * Each pass must make at least one record vanish, so six copies can come down to one. With seven
 * that go one at a time, two are left after five passes and the run ends without a `remainingId`.
 */
const MAX_KEEP_ONE_PASSES = 5;

const LIST_UNREADABLE = 'the awaiting list could not be read';
const NO_CONTROLS = 'the delete controls were not found';
const NOT_CONFIRMED = 'the deletion could not be confirmed';

interface RemovalReport {
  /** Proven gone from the awaiting list. */
  removed: string[];
  /**
   * After a completed run, a name that was not listed at the start, or that `isOwn` refused, is in
   * neither array. After a failure every requested name is here, listed or not.
   */
  leftOnPortal: string[];
  /** False when the clean-up could prove nothing. */
  confirmed: boolean;
}

interface Guards {
  acceptedIds: ReadonlySet<string>;
  signal?: AbortSignal;
}

interface ExtraCopyResult {
  /**
   * Filled also when the run ends early, so the caller can still tell which records went.
   */
  deletedIds: string[];
  /** Null unless exactly one card of the name is left. */
  remainingId: string | null;
}

/**
 * To be asked only for names of which the portal had no card before the upload. Where others may have come since,
 * `isOwn` is shown what is listed under a name, and decides. Never throws.
 */
export async function deleteStuckFiles(
  page: Page,
  names: readonly string[],
  isVideo: boolean,
  onStep: OnStep | undefined,
  {
    acceptedIds,
    signal,
    isOwn = () => true,
  }: Guards & { isOwn?: (name: string, cards: NamedRecord[]) => boolean },
): Promise<RemovalReport> {
  if (names.length === 0) return { removed: [], leftOnPortal: [], confirmed: true };
  const tell = (line: string) => {
    log(`clean-up: ${line}`);
    onStep?.('delete-stuck', line);
  };
  const tellOf = (some: readonly string[], line: string) =>
    some.length > 0 && tell(`${line}: ${some.join(', ')}`);
  const read = () => readListing(page, isVideo, acceptedIds, 'clean-up');

  try {
    endOnStop(signal);
    const before = (await read()) ?? end(LIST_UNREADABLE);
    const listed = names.filter((name) => before(name).isListed);
    // Ticking goes by name key and not by record id, so one accepted card bars the whole name,
    // even if a card of our own is listed beside it.
    const barred = listed.filter((name) => before(name).accepted);
    tellOf(barred, 'left on the portal (an accepted copy of the name is still listed)');
    const wanted = without(listed, barred).filter((name) => isOwn(name, before(name).cards));
    // What is left is found by subtraction: with d barred, a, b and c wanted and only a removed,
    // it is d, b and c. Skipped names stay in `wanted` and so count as left.
    const report = (removed: string[]) => ({
      removed,
      leftOnPortal: [...barred, ...without(wanted, removed)],
      confirmed: true,
    });
    if (wanted.length === 0) return report([]);

    endOnStop(signal);
    onStep?.('delete-stuck', `Deleting ${wanted.length} stuck files from portal…`);
    const { ticked, skipped, others } = await openAndTick(page, isVideo, wanted);
    tellOf(skipped, 'left on the portal (shown on two cards, so neither is selected)');
    if (ticked === 0) return report([]);
    endOnStop(signal);
    // A skipped name was never ticked, so its later absence from the list must not count as a
    // removal.
    const tried = without(wanted, skipped);
    if (!(await pressDelete(page, others))) end(NO_CONTROLS);

    // From here on a stop is no longer heeded: the delete has been pressed, and its result still
    // has to be read. If that read fails, the whole run counts as unconfirmed, even if cards did
    // go.
    const readGone = async () => {
      const after = (await read()) ?? end(NOT_CONFIRMED);
      return tried.filter((name) => !after(name).isListed);
    };
    let removed = await readGone();
    // The list can trail behind the deletion, so one more read follows after a wait. It replaces
    // the first answer and is not added to it.
    if (removed.length < tried.length) {
      await sleep(LIST_LAG_MS);
      removed = await readGone();
    }
    const still = without(wanted, removed);
    const rest = still.length > 0 ? ` (${still.length} still on the portal: ${still.join(', ')})` : '';
    onStep?.('delete-stuck', `Deleted ${removed.length} stuck files from portal${rest}`);
    return report(removed);
  } catch (error) {
    tellOf(names, `${causeOf(error)} — nothing is claimed removed; left on the portal`);
    return { removed: [], leftOnPortal: [...names], confirmed: false };
  }
}

/** For a file of this upload that landed twice: deletes card after card until one is left. Never throws. */
export async function removeExtraCopies(
  page: Page,
  name: string,
  isVideo: boolean,
  { acceptedIds, signal, onStep }: Guards & { onStep?: OnStep },
): Promise<ExtraCopyResult> {
  // Declared outside the `try` so that the `catch` can still report the deletions made before the
  // failure.
  const deletedIds: string[] = [];
  const read = async () => (await readListing(page, isVideo, acceptedIds, 'keep-one'))?.(name);
  let mayBeTicked = false;
  try {
    endOnStop(signal);
    let listing = (await read()) ?? end(LIST_UNREADABLE);
    // Each pass deletes one card and then works from a fresh listing. A name with one card or none
    // of its own skips the loop, and nothing is deleted.
    for (let pass = 0; listing.own.length > 1; pass++) {
      if (listing.accepted) end('an accepted copy is still listed');
      if (pass === MAX_KEEP_ONE_PASSES) end('too many copies');
      endOnStop(signal);
      const shown = await findLastCard(page, isVideo, name, listing.own.length);
      endOnStop(signal);
      // Set before the call, because `deleteCard` can tick a card and then fail to delete it.
      mayBeTicked = true;
      if (!(await deleteCard(page, shown))) end(NO_CONTROLS);
      const after = (await read()) ?? end(NOT_CONFIRMED);
      // Compared by record id: if 7 and 8 were listed and only 7 still is, 8 is gone. A copy that
      // turns up in between does not hide the deletion, as a comparison of counts would.
      const gone = without(listing.own, after.own);
      if (gone.length === 0) end('the portal kept the card');
      for (const id of gone) {
        deletedIds.push(id);
        log(`keep-one: deleted CVO's extra copy of ${name} (record ${id})`);
        onStep?.('delete-stuck', `Removed an extra copy of ${name} that landed twice (record ${id})`);
      }
      listing = after;
    }
    // Null also when the last copy has vanished, or when an accepted one is listed beside it: the
    // caller then has no single card to submit.
    return { deletedIds, remainingId: listing.accepted ? null : (listing.own[0] ?? null) };
  } catch (error) {
    log(`keep-one: ${name} — ${causeOf(error)}; ${deletedIds.length} copy(ies) removed`);
    // A tick that stayed would send the held-back copy along with the next submit.
    if (mayBeTicked && !signal?.aborted) await openNotSubmittedPage(page, isVideo).catch(() => {});
    return { deletedIds, remainingId: null };
  }
}

/** What the list holds under each name. Null unless it was read to its end: a part decides no deletion. */
async function readListing(page: Page, isVideo: boolean, acceptedIds: ReadonlySet<string>, label: string) {
  const { complete, records, reason } = await readAwaitingList(page, mediaTypeOf(isVideo));
  if (!complete) {
    log(`${label}: ${LIST_UNREADABLE} (${reason})`);
    return null;
  }
  const byKey = groupByNameKey(records);
  // One read of the list answers for many names. With ids 1 and 2 listed and 2 accepted, `own` is
  // 1 alone and `accepted` is true; `isListed` counts accepted cards too.
  return (name: string) => {
    const cards = byKey.get(shutterstockNameKey(name)) ?? [];
    const ids = cards.map(idOf);
    const own = without(ids, acceptedIds);
    return { isListed: ids.length > 0, cards, own, accepted: own.length < ids.length };
  };
}

async function openAndTick(page: Page, isVideo: boolean, names: readonly string[]) {
  const hasCards = await openNotSubmittedPage(page, isVideo);
  if (isLoginPage(page.url())) end(ANSWERED_WITH_LOGIN);
  let skipped: string[] = [];
  // The callback gets name keys, which are turned back into the caller's file names. Names that
  // share a key are skipped together.
  const onSkipped = (keys: string[]) => {
    skipped = names.filter((name) => keys.includes(shutterstockNameKey(name)));
  };
  const keys = new Set(names.map(shutterstockNameKey));
  // A page without cards is no failure here: zero ticks make the caller report all wanted names as
  // left.
  const { ticked, others } = hasCards
    ? await clickMatchingCheckboxes(page, keys, { onSkipped })
    : { ticked: 0, others: [] };
  return { ticked, skipped, others };
}

/** The name that it shows. */
async function findLastCard(page: Page, isVideo: boolean, name: string, listed: number): Promise<string> {
  const hasCards = await openNotSubmittedPage(page, isVideo);
  if (!hasCards || isLoginPage(page.url())) end('the Not submitted page could not be read');
  const shown = (await readCardNames(page)).get(shutterstockNameKey(name)) ?? [];
  const last = shown.at(-1);
  // The page and the list must agree on the number of cards. If the list has two records and the
  // page shows one, the card on show may be the only one that could be deleted, so nothing is
  // ticked.
  if (!last || shown.length !== listed)
    end(`the page shows ${shown.length} card(s) for ${listed} listed record(s)`);
  return last;
}

/**
 * Delete is pressed only when exactly one card was ticked. Any other count gives false, which ends
 * the caller's run.
 */
async function deleteCard(page: Page, shownName: string): Promise<boolean> {
  const { ticked, others } = await tickCards(page, [shownName]);
  return ticked === 1 && pressDelete(page, others);
}

/** A reason to go no further, as opposed to a failure. */
class Ending extends Error {}

/**
 * The return type `never` lets `?? end(…)` stand in for a missing value: what follows can rely on
 * the listing being there.
 */
function end(why: string): never {
  throw new Ending(why);
}

/**
 * Asked again after slow steps and before those that change the portal, since a stop may come
 * during any wait.
 */
function endOnStop(signal: AbortSignal | undefined): void {
  if (signal?.aborted) end('stopped');
}

/**
 * An `Ending` carries its own wording; anything else thrown is marked as a failure.
 */
function causeOf(error: unknown): string {
  return error instanceof Ending ? error.message : `failed: ${errorText(error)}`;
}
