/* The data behind the Not submitted page. Only it tells whether the portal would refuse a file. */
import type { Page } from 'puppeteer-core';
import { readList } from '../../../browser/list-read';
import { isOk } from '../../../browser/portal-request';
import { sameNameKey } from '../../../core/same-name/same-name-guard';
import { isAgencyRecordingOn } from '../../../recorder/gate';
import type { MediaType } from '../media';
import { recordShutterstockBucketPage } from '../recording-step';
import { getFromPortal } from '../requests';
import { type BucketIndex, indexBucket, parseBucketPage, type ValidationSeed } from './unsent-reasons';

const ROWS_PER_PAGE = 100;
const MAX_PAGES = 3;

/** Changes with every release of the portal, so it is taken from the live page. */
interface BuildContext {
  buildId: string | null;
  locale: string;
}

/** Gives the parsed body, or throws the reason. */
type BucketPageRead = (mediaType: MediaType, page: number) => Promise<unknown>;

interface LookupInput {
  context: BuildContext;
  mediaType: MediaType;
  targets: readonly string[];
  read: BucketPageRead;
  signal?: AbortSignal;
  log(line: string): void;
}

type LookupAnswer = { kind: 'reasons'; index: BucketIndex } | { kind: 'reasons-unavailable'; reason: string };

/** Never throws. */
export async function lookupUnsent(input: LookupInput): Promise<LookupAnswer> {
  const { context, mediaType, targets, read, signal, log } = input;
  if (!context.buildId)
    return { kind: 'reasons-unavailable', reason: "could not read the portal's build id" };
  if (targets.length === 0) return { kind: 'reasons', index: new Map() };
  const wanted = new Set(targets.map(sameNameKey));
  const seed: ValidationSeed = {};
  const readPage = async (number: number) => {
    const parsed = parseBucketPage(await read(mediaType, number));
    if ('unusable' in parsed) throw new Error(parsed.unusable);
    Object.assign(seed, parsed.seed);
    for (const { filename } of parsed.rows) wanted.delete(sameNameKey(filename));
    return { items: parsed.rows, isLast: wanted.size === 0 || parsed.rows.length < ROWS_PER_PAGE };
  };
  const list = await readList({ readPage, maxPages: MAX_PAGES, signal });
  // After a stop, too: files on pages that were never read would be called "not on Shutterstock".
  if (!list.complete && list.cause !== 'too-many-pages')
    return { kind: 'reasons-unavailable', reason: list.reason };
  log(`not_submitted: indexed ${list.items.length} row(s) for ${targets.length} unexplained file(s)`);
  return { kind: 'reasons', index: indexBucket(list.items, seed) };
}

declare const window: { __NEXT_DATA__?: { buildId?: string; locale?: string } };

/** Never throws. */
export function readBuildContext(page: Page): Promise<BuildContext> {
  return page
    .evaluate(() => ({
      buildId: window.__NEXT_DATA__?.buildId ?? null,
      locale: window.__NEXT_DATA__?.locale ?? 'en',
    }))
    .catch(() => ({ buildId: null, locale: 'en' }));
}

function buildBucketUrl({ buildId, locale }: BuildContext, mediaType: MediaType, page: number): string {
  return `/_next/data/${buildId}/${locale}/portfolio/not_submitted/${mediaType}.json?page=${page}`;
}

export function makeBucketPageRead(page: Page, context: BuildContext): BucketPageRead {
  return async (mediaType, number) => {
    const answer = await getFromPortal(page, buildBucketUrl(context, mediaType, number));
    if (isAgencyRecordingOn()) recordShutterstockBucketPage(answer, mediaType);
    if (!isOk(answer)) throw new Error(`not_submitted read failed with HTTP ${answer.status}`);
    try {
      return JSON.parse(answer.text);
    } catch {
      throw new Error('not_submitted read returned a non-JSON body');
    }
  };
}
