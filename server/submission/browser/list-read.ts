import { errorText } from '../../lib/error-text';
import { HttpFailure } from '../../lib/http-client';
import { sleep, within } from '../../lib/waits';

export interface ListPage<Item> {
  items: readonly Item[];
  /** By the agency's own rule: a short page, an empty one, the total reached, an item that is old enough. */
  isLast: boolean;
  /** What the portal says of the whole list, where it does. */
  total?: number;
  pageCount?: number;
}

interface ListRules<Item> {
  /** Pages count from 1. Throws for whatever is no page of the list: never answer a failure with no items. */
  readPage(number: number): Promise<ListPage<Item>>;
  /** Stops a list that never ends, as when the portal ignores the page number. */
  maxPages: number;
  /** Lists shift while they are read. An item met again keeps its first place and takes its later form. */
  keyOf?(item: Item): string;
  /** How many pages may be asked for together, once `pageCount` has told that they exist. */
  atOnce?: number;
  gapMs?: number;
  signal?: AbortSignal;
  /** Told of each page, in order. What it throws is the caller's own failure, and is passed on. */
  onPage?(page: ListPage<Item>, number: number): unknown;
}

type Ending =
  | { complete: true }
  | { complete: false; cause: 'stopped' | 'too-many-pages' | 'failed'; reason: string; error?: unknown };

/** Only of a complete list may one conclude that what it lacks is not at the portal. */
export type ListRead<Item> = Ending & {
  items: Item[];
  /** The pages that were read in full. */
  pages: number;
  /** As each page gave it. Differing ones show that the list changed meanwhile. */
  totals: number[];
};

const SECOND_TRY_MS = 3000;

/** Reads page after page. What was read before a failure is kept, and never passed off as the whole. */
export async function readList<Item>(rules: ListRules<Item>): Promise<ListRead<Item>> {
  const { maxPages, keyOf, atOnce = 1, gapMs = 0, signal } = rules;
  const items = new Map<string | number, Item>();
  const totals: number[] = [];
  let pages = 0;
  let pageCount = 0;
  const end = (ending: Ending) => ({ ...ending, items: [...items.values()], pages, totals });
  const stopped = () => end({ complete: false, cause: 'stopped', reason: 'stopped' });

  while (pages < maxPages) {
    if (pages > 0 && gapMs > 0) await sleep(gapMs, signal);
    if (signal?.aborted) return stopped();
    const length = Math.max(1, Math.min(atOnce, pageCount - pages, maxPages - pages));
    const reads = Array.from({ length }, (_, index) => readPage(rules, pages + 1 + index));
    const waited = await within(Infinity, Promise.allSettled(reads), signal);
    if (waited.outcome !== 'done') return stopped();

    for (const read of waited.value) {
      if (read.status === 'rejected') {
        return end({ complete: false, cause: 'failed', reason: errorText(read.reason), error: read.reason });
      }
      const page = read.value;
      for (const item of page.items) items.set(keyOf ? keyOf(item) : items.size, item);
      if (page.total !== undefined) totals.push(page.total);
      pageCount = page.pageCount ?? pageCount;
      pages++;
      await rules.onPage?.(page, pages);
      if (page.isLast) return end({ complete: true });
    }
  }
  return end({ complete: false, cause: 'too-many-pages', reason: `more than ${maxPages} pages` });
}

/** One that fails is asked for once more: large sites now and then answer with something else. */
async function readPage<Item>(rules: ListRules<Item>, number: number): Promise<ListPage<Item>> {
  try {
    return await rules.readPage(number);
  } catch (error) {
    // A request that got no answer has been repeated already.
    if (error instanceof HttpFailure) throw error;
    if ((await sleep(SECOND_TRY_MS, rules.signal)) === 'stopped') throw error;
    return rules.readPage(number);
  }
}
