/*
 * The review lists tell only of the latest verdicts, and never of a file that was accepted for data licensing alone.
 * What was approved stands in the portfolio or in the data catalog. An old rejection stands nowhere.
 */
import type { Page } from 'puppeteer-core';
import { type ListPage, readList } from '../browser/list-read';
import { fetchPagesRaw, type RawPageResponse } from '../browser/page-reads';
import { sameNameKey } from '../core/same-name/same-name-guard';
import type { MediaType } from './portal/media';
import { type OutcomeRecord, type Resolution, resolveTargets } from './portal/submit/outcome';
import {
  buildDataCatalogUrl,
  classifyDataCatalogResponse,
  namesInDataCatalog,
} from './readers/data-catalog-api';
import { classifyShutterstockMediaStatus, fetchShutterstockMediaStatuses } from './readers/media-status';
import { PUBLISHED_PER_PAGE, publishedItemsOf, publishedPath } from './readers/published-page';
import { isStoredMediaId } from './review-look';

const MAX_PAGES = 200;
const PAGE_GAP_MS = 250;

interface Question {
  mediaType: MediaType;
  names: readonly string[];
  /** By the portal's clock. */
  since: string;
  signal?: AbortSignal;
}

/** Those of the names that were approved since. Throws when that cannot be read. */
export async function findApproved(page: Page, question: Question): Promise<Map<string, Resolution>> {
  const { names, since } = question;
  const find = (records: readonly OutcomeRecord[]) =>
    resolveTargets(
      names,
      records.filter(({ mediaId }) => !isStoredMediaId(mediaId)),
      since,
    );
  const published = find(await readPortfolio(page, question));
  if (published.size === names.length) return published;
  return new Map([...find(await readCatalog(page, question)), ...published]);
}

/** The newest first, as far back as needed. */
function readPortfolio(page: Page, question: Question): Promise<OutcomeRecord[]> {
  const { mediaType, since } = question;
  const urlOf = (number: number) => `${publishedPath(mediaType)}&page=${number}`;
  return readAll(page, question, urlOf, (answer, number) => {
    const items = publishedItemsOf(answer, mediaType, number, true).map(
      ({ id, originalFilename, reviewDatetime, uploadedDate }) =>
        approvedRecord(id, originalFilename, reviewDatetime ?? uploadedDate ?? ''),
    );
    const areOld = items.every(({ updatedTime }) => Date.parse(updatedTime) < Date.parse(since));
    return { items, isLast: areOld || items.length < PUBLISHED_PER_PAGE };
  });
}

/** Only the files of these names. When one was approved must be asked, and so how far back a page goes. */
async function readCatalog(page: Page, question: Question): Promise<OutcomeRecord[]> {
  const { mediaType, names, since } = question;
  const statusesOf = async (files: readonly { id: string }[]) => {
    const items = files.map(({ id }) => ({ id, mediaType }));
    const answers = await fetchShutterstockMediaStatuses(page, items);
    return answers.map((answer) => ({
      ...classifyShutterstockMediaStatus(answer),
      hasFailed: isServerError(answer),
    }));
  };

  const urlOf = (number: number) => buildDataCatalogUrl(mediaType, number);
  const rows = await readAll(page, question, urlOf, async (answer, number) => {
    const outcome = classifyDataCatalogResponse(answer, mediaType, number, number > 1);
    if (outcome.kind === 'login' || outcome.kind === 'error' || isServerError(answer))
      throw new Error(`data catalog: ${outcome.kind}`);
    // An account without data licensing has none.
    const items = outcome.kind === 'ok' ? namesInDataCatalog(outcome.json) : [];
    const [oldest] = await statusesOf(items.slice(-1));
    const isOld = Date.parse(oldest?.reviewDatetime ?? '') < Date.parse(since);
    return { items, isLast: items.length === 0 || isOld };
  });

  const keys = names.map(sameNameKey);
  const namesakes = rows.filter(({ name }) => keys.includes(sameNameKey(name)));
  const statuses = await statusesOf(namesakes);
  if (statuses.some(({ kind, hasFailed }) => hasFailed || kind === 'throttled' || kind === 'login'))
    throw new Error('data catalog: no answer about its files');
  return namesakes.map(({ id, name }, index) =>
    approvedRecord(id, name, statuses[index]?.reviewDatetime ?? ''),
  );
}

/** No answer, or a file that was taken would go again. */
function isServerError({ status }: Pick<RawPageResponse, 'status'>): boolean {
  return status >= 500;
}

function approvedRecord(mediaId: string, filename: string, reviewDate: string): OutcomeRecord {
  const unknown = { reasons: [], uploadedDate: '' };
  return { mediaId, filename, status: 'approved', updatedTime: reviewDate, reviewDate, ...unknown };
}

async function readAll<Item>(
  page: Page,
  { signal }: Question,
  urlOf: (number: number) => string,
  take: (answer: RawPageResponse, number: number) => ListPage<Item> | Promise<ListPage<Item>>,
): Promise<Item[]> {
  const readPage = async (number: number) => {
    const [answer] = await fetchPagesRaw(page, [urlOf(number)]);
    return take(answer as RawPageResponse, number);
  };
  const list = await readList({ readPage, maxPages: MAX_PAGES, gapMs: PAGE_GAP_MS, signal });
  if (!list.complete) throw new Error(list.reason);
  return list.items;
}
