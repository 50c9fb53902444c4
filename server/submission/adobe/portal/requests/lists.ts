/* The reads of the pending and the review list. What is no page of a list is a failure, never an empty list. */

import { parseJson } from '../../../../../common/json';
import { readList } from '../../../browser/list-read';
import { sameNameKey } from '../../../core/same-name/same-name-guard';
import { exactName } from '../names';
import { buildReviewListUrl, buildUploadsListUrl } from './addresses';
import { type AdobeListBody, assertAdobeListShape, isSuccess } from './answers';
import type { AdobeBatchExecutor } from './executor';
import { type AdobeListEntry, readAdobeListEntries } from './list-entries';
import { ABORTED, type Aborted, type AdobeReadFailure, describeAdobeReadFailure } from './request';
import { type ListedRelease, mapListContentReleases } from './save-payload';

/** The list is sorted newest first, so a chunk's own files stand near its top. */
const ADOBE_UPLOADS_WALK_MAX_PAGES = 5;
const ADOBE_GUARD_MAX_PAGES = 20;

type Listing = { kind: 'ok'; body: AdobeListBody } | AdobeReadFailure;

/** Null for an entry that does not count as seen. */
type KeyOf = (entry: AdobeListEntry) => string | null;

/** The first page's body, with the rows of all pages up to the one on which the last wanted key was seen. */
export async function readAdobeUploadsForBatch(
  exec: AdobeBatchExecutor,
  wanted: Iterable<string>,
  keyOf: KeyOf = ({ originalName }) => originalName,
): Promise<Listing> {
  const unseen = new Set([...wanted].map(exactName));
  const read = await readList({
    maxPages: ADOBE_UPLOADS_WALK_MAX_PAGES,
    async readPage(number): Promise<{ items: Listing[]; isLast: boolean }> {
      const page = await readPendingPage(exec, number);
      if (page.kind !== 'ok') return { items: [page], isLast: true };
      for (const entry of readAdobeListEntries(page.body)) unseen.delete(exactName(keyOf(entry) ?? ''));
      return { items: [page], isLast: unseen.size === 0 || number >= page.body.contentMeta.contentPages };
    },
  });
  if (!read.complete && read.cause === 'failed') return { kind: 'failed', message: read.reason };
  const failure = read.items.find((page) => page.kind !== 'ok');
  if (failure) return failure;
  const bodies = read.items.flatMap((page) => (page.kind === 'ok' ? [page.body] : []));
  const [first] = bodies;
  if (!first) return { kind: 'failed', message: "Adobe's upload list could not be read" };
  return { kind: 'ok', body: { ...first, content: bodies.flatMap(({ content }) => content) } };
}

export interface PendingListRead {
  entries: AdobeListEntry[];
  /** All releases of the account. Adobe sends them with each page. */
  releases: ListedRelease[];
  /** Also when the read ended early, with every wanted key seen. */
  complete: boolean;
  pagesRead: number;
  /** Why it is not complete. */
  reason?: string;
}

/** The whole pending list, for the same-name check. */
export async function scanAdobePendingList(
  exec: AdobeBatchExecutor,
  { wantedKeys, signal }: { wantedKeys?: ReadonlySet<string>; signal?: AbortSignal } = {},
): Promise<({ kind: 'read' } & PendingListRead) | Aborted> {
  const unseen = new Set(wantedKeys);
  let releases: ListedRelease[] = [];
  const read = await readList({
    maxPages: ADOBE_GUARD_MAX_PAGES,
    signal,
    async readPage(number) {
      const body = await requirePage(exec, buildUploadsListUrl(number), `uploads page ${number}`);
      const items = readAdobeListEntries(body);
      releases = mapListContentReleases(body);
      for (const { originalName } of items) unseen.delete(sameNameKey(originalName));
      const hasSeenAll = Boolean(wantedKeys?.size) && unseen.size === 0;
      return { items, isLast: hasSeenAll || number >= body.contentMeta.contentPages };
    },
  });
  if (signal?.aborted) return ABORTED;
  const found = { kind: 'read', entries: read.items, releases, pagesRead: read.pages } as const;
  if (read.complete) return { ...found, complete: true };
  const isCapped = read.cause === 'too-many-pages';
  const reason = isCapped ? `page cap of ${ADOBE_GUARD_MAX_PAGES} pages reached` : read.reason;
  return { ...found, complete: false, reason };
}

/** Gives undefined for what is no JSON. */
export type ReviewPageReader = (page: number) => Promise<unknown>;

export function makeAdobeReviewPageReader(exec: AdobeBatchExecutor): ReviewPageReader {
  return async (page) => {
    const outcome = await exec.get(buildReviewListUrl(page));
    return outcome.kind === 'ok' ? parseJson(outcome.response.text) : undefined;
  };
}

/** Throws for an answer that is no list: it is asked for once more. */
async function readPendingPage(exec: AdobeBatchExecutor, number: number): Promise<Listing> {
  const outcome = await exec.get(buildUploadsListUrl(number));
  if (outcome.kind !== 'ok') return outcome;
  const json = parseJson(outcome.response.text);
  if (json === undefined) throw new Error(`Adobe uploads page ${number}: body was not JSON`);
  const shape = assertAdobeListShape(json, `uploads page ${number}`);
  if (shape.kind !== 'ok') throw new Error(shape.message);
  return shape;
}

/** For a read whose failures are all alike: throws the reason. */
async function requirePage(exec: AdobeBatchExecutor, url: string, label: string): Promise<AdobeListBody> {
  const outcome = await exec.get(url);
  if (outcome.kind !== 'ok') throw new Error(`${label}: ${describeAdobeReadFailure(outcome)}`);
  const { status, text } = outcome.response;
  if (!isSuccess(status)) throw new Error(`${label}: HTTP ${status}`);
  const json = parseJson(text);
  if (json === undefined) throw new Error(`${label}: body was not JSON`);
  const shape = assertAdobeListShape(json, label);
  if (shape.kind !== 'ok') throw new Error(shape.message);
  return shape.body;
}
