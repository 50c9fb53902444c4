/* One page of the approved or the rejected list: its address, its request, its meaning, and the pace of reading. */
import type { Page } from 'puppeteer-core';
import { debugLog } from '../../../../lib/logger/debug-log';
import { sleep } from '../../../../lib/waits';
import { addressForLog, isLoginPage } from '../../../browser/login-page';
import { safeGoto } from '../../../browser/navigation';
import { LoginRequiredError } from '../../../browser/page-reads';
import { type PortalAnswer, requestAllFromPage } from '../../../browser/portal-request';
import { PORTAL_URLS } from '../urls';

export type AdobeListResponse = Omit<PortalAnswer, 'headers'>;

export interface AdobeListItem {
  fileId: string;
  originalName: string;
}

type AdobeListPageOutcome =
  | { kind: 'ok'; items: AdobeListItem[]; contentPages: number; contentTotal: number }
  | { kind: 'endOfList' | 'login' }
  | { kind: 'throttled' | 'error'; reason: string };

export class AdobeListReadError extends Error {
  override name = 'AdobeListReadError';
  constructor(
    readonly page: number,
    readonly reason: string,
  ) {
    super(`Adobe page ${page} could not be read (${reason})`);
  }
}

export class AdobeListThrottledError extends AdobeListReadError {
  override name = 'AdobeListThrottledError';
}

export const ADOBE_CONTRIBUTOR_ORIGIN = PORTAL_URLS.portal;

/** The portal rations the pages after this one, over a rolling window that both lists share. */
const ADOBE_OLD_PAGE_THRESHOLD = 200;
const ADOBE_OLD_PAGE_GAP_MS = 5000;
const BATCH_SIZE = 5;
const LIST_LOG_BODY_CHARS = 200;
const LIST_TIMEOUT_MS = 60_000;

export function buildAdobeListUrl(kind: 'approved' | 'rejected', page: number): string {
  return kind === 'approved'
    ? `${PORTAL_URLS.portfolio}?limit=100&page=${page}&sort_by=create_desc&pv=1`
    : `${PORTAL_URLS.rejected}?limit=100&page=${page}&pv=1`;
}

/** A request from the page carries the portal's cookies only while the page stands on the portal. */
export async function ensureAdobeContributorOrigin(page: Page): Promise<void> {
  const address = page.url();
  if (URL.canParse(address) && new URL(address).origin === ADOBE_CONTRIBUTOR_ORIGIN) return;
  debugLog('approval', `adobe list: establishing origin (was ${addressForLog(address)})`);
  await safeGoto(page, PORTAL_URLS.portfolio, {
    waitForSelector: 'body',
    selectorGraceMs: 0,
    timeout: 30_000,
  });
  if (isLoginPage(page.url())) throw new LoginRequiredError('AS');
}

/** All at once. A rejected request is an answer with status 0; only a page that cannot ask or hangs throws. */
export async function fetchAdobeJsonPages(page: Page, urls: readonly string[]): Promise<AdobeListResponse[]> {
  const headers = { 'X-Requested-With': 'XMLHttpRequest', Accept: 'application/json' };
  const answers = await requestAllFromPage(
    page,
    urls.map((url) => ({ url, headers, timeoutMs: LIST_TIMEOUT_MS })),
  );
  for (const { url, status, redirected, finalUrl, text, error } of answers) {
    const facts = [
      `status=${status} redirected=${redirected} final=${addressForLog(finalUrl)} len=${text.length}`,
    ];
    if (error) facts.push(`error=${error}`);
    if (status !== 200) facts.push(`body=${JSON.stringify(text.slice(0, LIST_LOG_BODY_CHARS))}`);
    debugLog('approval', `adobe list: ${url} ${facts.join(' ')}`);
  }
  return answers;
}

/** `isFirstPage` is the first of the range that is read, which need not be page 1. */
export function parseAdobeListPage(
  raw: AdobeListResponse,
  requestedPage: number,
  isFirstPage: boolean,
): AdobeListPageOutcome {
  const error = (reason: string) => ({ kind: 'error', reason }) as const;
  const loss = sessionLossReason(raw);
  if (loss) return isFirstPage ? { kind: 'login' } : error(loss);
  const isRationed = [400, 429].includes(raw.status) && requestedPage > ADOBE_OLD_PAGE_THRESHOLD;
  if (raw.status >= 400) return { kind: isRationed ? 'throttled' : 'error', reason: `HTTP ${raw.status}` };

  const body = readListBody(raw.text);
  if (!body) return isFirstPage ? { kind: 'login' } : error('response is not JSON');
  const { content, contentMeta } = body;
  if (!content) return error('missing content');
  if (!contentMeta) return error('missing contentMeta');
  const contentPages = numberOf(contentMeta.contentPages);
  if (requestedPage > contentPages) return { kind: 'endOfList' };
  if (numberOf(contentMeta.currentPage) !== requestedPage) return error('page mismatch');

  const items = new Map<string, AdobeListItem>();
  for (const value of Object.values(content)) {
    const { id, originalName, original_name } = membersOf(value) ?? {};
    const fileId = String(id ?? '');
    if (!fileId || items.has(fileId)) continue;
    items.set(fileId, { fileId, originalName: String(originalName ?? original_name ?? '') });
  }
  if (items.size === 0) return { kind: 'endOfList' };
  const contentTotal = numberOf(contentMeta.contentTotal);
  return { kind: 'ok', items: [...items.values()], contentPages, contentTotal };
}

/** How many pages the batch that starts here asks for. */
export function adobeListBatchSize(pageNum: number, lastPage = Infinity): number {
  const end = Math.min(lastPage, ADOBE_OLD_PAGE_THRESHOLD);
  return Math.max(1, Math.min(BATCH_SIZE, end - pageNum + 1));
}

export async function waitBeforeAdobeListBatch(pageNum: number, signal?: AbortSignal): Promise<void> {
  await sleep(
    pageNum > ADOBE_OLD_PAGE_THRESHOLD ? ADOBE_OLD_PAGE_GAP_MS : 1000 + Math.random() * 1000,
    signal,
  );
}

type Members = Record<string, unknown>;

/** Undefined for a text that is not JSON. An empty list comes as an array, a filled one as an object. */
export function readListBody(text: string): { content?: Members; contentMeta?: Members } | undefined {
  try {
    const body = membersOf(JSON.parse(text));
    return { content: membersOf(body?.content), contentMeta: membersOf(body?.contentMeta) };
  } catch {
    return undefined;
  }
}

/** The browser rejects a signed-out request, since the portal redirects it to another site. */
function sessionLossReason({ status, redirected, finalUrl }: AdobeListResponse): string | undefined {
  if (status === 0) return 'session lost: request rejected';
  if (status === 401) return 'session lost: HTTP 401';
  return redirected && isLoginPage(finalUrl) ? 'session lost: redirected to sign-in' : undefined;
}

function membersOf(value: unknown): Members | undefined {
  return typeof value === 'object' && value !== null ? (value as Members) : undefined;
}

function numberOf(value: unknown): number {
  return value === null || value === '' ? Number.NaN : Number(value);
}
