/* Where the sent files are, by the portal's own lists. Only a sighting of a file's id says anything about it. */
import { exactName, foldName } from '../names';
import { matchReviewAssets, type ReviewTarget } from '../review-match';
import { assertAdobeListShape } from './answers';
import { ADOBE_STATUS_READY_TO_SUBMIT, type AdobeListEntry, readAdobeListEntries } from './list-entries';
import type { ReviewPageReader } from './lists';

const ADOBE_CONFIRM_MAX_PAGES = 50;

interface ReviewConfirmation {
  confirmed: Map<string, string>;
  unconfirmed: ReviewTarget[];
  /** Of unconfirmed names only. */
  sameNameOtherIds: Map<string, string[]>;
  coverageComplete: boolean;
  totalPages: number;
  pagesRead: number[];
  hasUnreadablePage: boolean;
}

/** Reads until every target is placed. A page that cannot be read does not keep the next from being tried. */
export async function confirmAdobeReviewPages(
  targets: readonly ReviewTarget[],
  readPage: ReviewPageReader,
): Promise<ReviewConfirmation> {
  const walk: Omit<ReviewConfirmation, 'coverageComplete'> = {
    confirmed: new Map(),
    unconfirmed: [...targets],
    sameNameOtherIds: new Map(),
    totalPages: targets.length > 0 ? 1 : 0,
    pagesRead: [],
    hasUnreadablePage: false,
  };
  const isDue = (page: number) => page <= Math.min(walk.totalPages, ADOBE_CONFIRM_MAX_PAGES);
  for (let page = 1; isDue(page) && walk.unconfirmed.length > 0; page++) {
    const shape = assertAdobeListShape(await readPage(page), `review page ${page}`);
    if (shape.kind !== 'ok') {
      walk.hasUnreadablePage = true;
      continue;
    }
    walk.pagesRead.push(page);
    walk.totalPages = shape.body.contentMeta.contentPages;
    const entries = readAdobeListEntries(shape.body);
    const assets = entries.map(({ id, originalName }) => ({ fileId: String(id), originalName }));
    const match = matchReviewAssets(assets, walk.unconfirmed);
    walk.unconfirmed = match.missing;
    for (const [name, id] of match.confirmed) {
      walk.confirmed.set(name, id);
      walk.sameNameOtherIds.delete(name);
    }
    for (const [name, ids] of match.sameNameOtherIds)
      walk.sameNameOtherIds.set(name, [...new Set([...(walk.sameNameOtherIds.get(name) ?? []), ...ids])]);
  }
  const hasReadAll = walk.pagesRead.length >= walk.totalPages;
  const coverageComplete = !walk.hasUnreadablePage && (walk.unconfirmed.length === 0 || hasReadAll);
  return { ...walk, coverageComplete };
}

/** Files whose names differ only in case cannot be told apart in results that go by name. */
export function buildApiConfirmTargets(files: readonly { deliveredName: string; id: number }[]) {
  const all = files.map(({ deliveredName, id }): ReviewTarget => ({ name: deliveredName, id: String(id) }));
  const isAlone = (target: ReviewTarget) =>
    all.filter(({ name }) => isNamesake(name, target.name)).length === 1;
  return { targets: all.filter(isAlone), collided: all.filter((target) => !isAlone(target)) };
}

export interface Reconciliation {
  rejectedSilently: { deliveredName: string; reason: string }[];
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
      result.rejectedSilently.push({ deliveredName: name, reason: explainWhyNotSubmitted(own) });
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

function isNamesake(one: string, other: string): boolean {
  return foldName(exactName(one)) === foldName(exactName(other));
}
