/* Where the sent files are, by the portal's own lists. Only a sighting of a file's id says anything about it. */
import { exactName, foldName } from '../names';
import { matchReviewAssets, type ReviewPageRead, type ReviewTarget } from '../review-match';
import { assertAdobeListShape } from './answers';
import {
  ADOBE_STATUS_READY_TO_SUBMIT,
  type AdobeListEntry,
  isUnknownStatus,
  numberOf,
  readAdobeListEntries,
} from './list-entries';
import type { ReviewPageReader } from './lists';

const ADOBE_CONFIRM_MAX_PAGES = 50;

export interface AdobeReviewConfirmation {
  confirmed: Map<string, string>;
  unconfirmed: ReviewTarget[];
  /** Of unconfirmed names only. */
  sameNameOtherIds: Map<string, string[]>;
  coverageComplete: boolean;
  capped: boolean;
  totalPages: number;
  pagesRead: number[];
  pageErrors: { page: number; message: string }[];
  unknownStatuses: { originalName: string; status: string }[];
}

/** Reads until every target is placed. A page that cannot be read does not keep the next from being tried. */
export async function confirmAdobeReviewPages(
  targets: readonly ReviewTarget[],
  readPage: ReviewPageReader,
  maxPages = ADOBE_CONFIRM_MAX_PAGES,
): Promise<AdobeReviewConfirmation> {
  const walk: Omit<AdobeReviewConfirmation, 'capped' | 'coverageComplete'> = {
    confirmed: new Map(),
    unconfirmed: [...targets],
    sameNameOtherIds: new Map(),
    totalPages: targets.length > 0 ? 1 : 0,
    pagesRead: [],
    pageErrors: [],
    unknownStatuses: [],
  };
  for (let page = 1; page <= Math.min(walk.totalPages, maxPages) && walk.unconfirmed.length > 0; page++) {
    const answer = await readPage(page);
    const listed = answer.kind === 'ok' ? readAdobeReviewPageJson(answer.json, page) : answer;
    if (listed.kind !== 'ok') {
      walk.pageErrors.push({ page, message: listed.message });
      continue;
    }
    walk.pagesRead.push(page);
    walk.totalPages = listed.read.totalPages;
    const match = matchReviewAssets(listed.read, walk.unconfirmed);
    walk.unconfirmed = match.missing;
    for (const [name, id] of match.confirmed) {
      walk.confirmed.set(name, id);
      walk.sameNameOtherIds.delete(name);
      const asset = listed.read.assets.find(({ fileId }) => fileId === id);
      if (asset && isUnknownStatus(asset.stateLabel))
        walk.unknownStatuses.push({ originalName: asset.originalName, status: asset.stateLabel });
    }
    for (const [name, ids] of match.sameNameOtherIds)
      walk.sameNameOtherIds.set(name, [...new Set([...(walk.sameNameOtherIds.get(name) ?? []), ...ids])]);
  }
  const hasReadAll = walk.pagesRead.length >= walk.totalPages;
  const coverageComplete = walk.pageErrors.length === 0 && (walk.unconfirmed.length === 0 || hasReadAll);
  return { ...walk, capped: walk.totalPages > maxPages, coverageComplete };
}

/** Files whose names differ only in case cannot be told apart in results that go by name. */
export function buildApiConfirmTargets(files: readonly { deliveredName: string; id: number }[]) {
  const all = files.map(({ deliveredName, id }): ReviewTarget => ({ name: deliveredName, id: String(id) }));
  const isAlone = (target: ReviewTarget) =>
    all.filter(({ name }) => isNamesake(name, target.name)).length === 1;
  return { targets: all.filter(isAlone), collided: all.filter((target) => !isAlone(target)) };
}

export interface Reconciliation {
  rejectedSilently: { deliveredName: string; id: number; reason: string }[];
  unconfirmed: string[];
  sameNameOtherIds: Map<string, string[]>;
}

/** What is still pending under its own id was not submitted, whatever the answer said. Null: list unread. */
export function reconcileUnconfirmed(
  targets: readonly ReviewTarget[],
  pending: readonly AdobeListEntry[] | null,
): Reconciliation {
  const result: Reconciliation = { rejectedSilently: [], unconfirmed: [], sameNameOtherIds: new Map() };
  for (const { name, id } of targets) {
    const own = pending?.find((entry) => String(entry.id) === id);
    if (own) {
      result.rejectedSilently.push({ deliveredName: name, id: own.id, reason: explainWhyNotSubmitted(own) });
      continue;
    }
    result.unconfirmed.push(name);
    const namesakes = (pending ?? []).filter(({ originalName }) => isNamesake(originalName, name));
    const otherIds = new Set(namesakes.map((entry) => String(entry.id)));
    if (otherIds.size > 0) result.sameNameOtherIds.set(name, [...otherIds]);
  }
  return result;
}

function explainWhyNotSubmitted({ category, status }: AdobeListEntry): string {
  if (category === null)
    return 'Adobe has no category for this file, and will not send an uncategorised file for review';
  return status === ADOBE_STATUS_READY_TO_SUBMIT
    ? `Adobe left this file pending at "${status}" without saying why`
    : `Adobe still has this file at "${status}", not ready to submit`;
}

function readAdobeReviewPageJson(json: unknown, page: number) {
  const shape = assertAdobeListShape(json, `review page ${page}`);
  if (shape.kind !== 'ok') return shape;
  const { contentMeta } = shape.body;
  const entries = readAdobeListEntries(shape.body);
  const read: ReviewPageRead = {
    assets: entries.map(({ id, originalName, status }) => ({
      fileId: String(id),
      originalName,
      stateLabel: status,
    })),
    page: numberOf(contentMeta.currentPage) ?? page,
    totalPages: contentMeta.contentPages,
    perPage: numberOf(contentMeta.contentLimit) ?? entries.length,
  };
  return { kind: 'ok', read } as const;
}

function isNamesake(one: string, other: string): boolean {
  return foldName(exactName(one)) === foldName(exactName(other));
}
