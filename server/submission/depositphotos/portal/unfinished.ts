/* Unfinished: every file that has reached the account and is not yet submitted. */
import { groupBy } from '../../../../common/group-by';
import { isRecord } from '../../../../common/json';
import { sleep } from '../../../lib/waits';
import { type ListRead, readList } from '../../browser/list-read';
import { countOf } from '../../core/run-voice';
import { log } from '../log';
import type { MediaType } from '../media-type';
import {
  DepositphotosListChangingError,
  DepositphotosReadError,
  expectJson,
  numberOf,
  type Portal,
} from './page-portal';

export const UNFINISHED_PAGE_PATH = '/files/unfinished.html';

const UNFINISHED_PAGE_SIZE = 160;
const UNFINISHED_MAX_PAGES = 50;
const UNFINISHED_READ_ATTEMPTS = 3;
const UNFINISHED_REREAD_DELAY_MS = 5000;

export interface PortalItem {
  id: string;
  /** Of the uploaded file. */
  name: string;
  description: string;
  keywords: string[];
  editorial: boolean;
  nudity: boolean;
  status: string;
}

/** By the exact file name, which several items may share. */
export type UnfinishedIndex = Map<string, PortalItem[]>;

/** Throws unless every tab was read whole: nothing may be sent or filled on the word of half a list. */
export async function readUnfinished(
  portal: Portal,
  types: readonly MediaType[],
  signal?: AbortSignal,
): Promise<UnfinishedIndex> {
  const items: PortalItem[] = [];
  for (const type of types) items.push(...(await readTab(portal, type, signal)));
  return new Map(groupBy(items, ({ name }) => name));
}

export function idToNameOf(index: UnfinishedIndex): Map<string, string> {
  return new Map([...index.values()].flat().map(({ id, name }) => [id, name]));
}

/** For a name in several, the later one counts. */
export function mergeIndexes(...indexes: (UnfinishedIndex | undefined)[]): UnfinishedIndex | undefined {
  return indexes.some(Boolean) ? new Map(indexes.flatMap((index) => [...(index ?? [])])) : undefined;
}

/** Always the first page, moved along by the offset: the later ones ignore the limit. */
export function unfinishedPath(type: MediaType, offset: number, limit = UNFINISHED_PAGE_SIZE): string {
  return `/files/unfinished/page1.html?type=${type}&limit=${limit}&order=desc&ajax=true&offset=${offset}`;
}

export function normaliseItem(raw: unknown): PortalItem {
  const item = isRecord(raw) ? raw : {};
  const keywords: unknown[] = Array.isArray(item.keywords) ? item.keywords : [];
  return {
    id: textOf(item.deposit_item_id),
    name: textOf(item.filename_orig),
    description: textOf(item.description),
    keywords: keywords.map((one) => textOf(isRecord(one) ? one.keyword_name : one)).filter(Boolean),
    editorial: isSet(item.is_editorial),
    nudity: isSet(item.is_nudity),
    status: textOf(item.status),
  };
}

const textOf = (value: unknown) => String(value ?? '');
const isSet = (value: unknown) => ['1', 'yes', 'y', 'true'].includes(textOf(value).trim().toLowerCase());

async function readTab(portal: Portal, type: MediaType, signal?: AbortSignal): Promise<PortalItem[]> {
  const label = `Unfinished ${type}`;
  for (let attempt = 1; ; attempt++) {
    const read = await readList({
      readPage: (number) => readPage(portal, type, (number - 1) * UNFINISHED_PAGE_SIZE),
      keyOf: ({ id }) => id,
      maxPages: UNFINISHED_MAX_PAGES,
      signal,
    });
    if (!read.complete) {
      if (read.cause === 'failed') throw read.error;
      const isStopped = read.cause === 'stopped';
      throw new DepositphotosReadError(isStopped ? 'Unfinished read stopped' : `${label}: ${read.reason}`);
    }
    const reason = inconsistency(read);
    if (!reason) {
      log().info(`${label}: ${read.items.length} items in ${countOf(read.pages, 'page')}`);
      return read.items;
    }
    if (attempt === UNFINISHED_READ_ATTEMPTS) {
      const text = `${label}: the list kept changing — ${attempt} reads, the last: ${reason}`;
      log().warn(text);
      throw new DepositphotosListChangingError(text);
    }
    log().warn(`${label}: ${reason} — reading it again`);
    await sleep(UNFINISHED_REREAD_DELAY_MS, signal);
    if (signal?.aborted) throw new DepositphotosReadError(`${label}: stopped`);
  }
}

async function readPage(portal: Portal, type: MediaType, offset: number) {
  const { data } = expectJson(await portal({ method: 'GET', path: unfinishedPath(type, offset) }));
  const page = isRecord(data) ? data : {};
  const total = numberOf(page.total);
  if (!Number.isFinite(total) || !Array.isArray(page.results) || hasOtherKeys(page.results)) {
    throw new DepositphotosReadError(`Unfinished ${type}: unexpected page shape`);
  }
  return { total, items: page.results.map(normaliseItem), isLast: offset + UNFINISHED_PAGE_SIZE >= total };
}

/** Under other names every file would look as if it had never arrived, and be sent again. */
function hasOtherKeys(items: readonly unknown[]): boolean {
  const isKnown = (item: unknown) => isRecord(item) && 'deposit_item_id' in item && 'filename_orig' in item;
  return items.length > 0 && !items.some(isKnown);
}

/**
 * An item that comes or goes between two pages shifts the later ones. The count alone does not show that: an item
 * skipped and one read twice cancel out.
 */
function inconsistency({ totals, items }: ListRead<PortalItem>): string | undefined {
  if (new Set(totals).size > 1) return `the list changed while it was read (${totals.join(', ')})`;
  const [total = 0] = totals;
  return items.length < total ? `read ${items.length} of ${total} items` : undefined;
}
