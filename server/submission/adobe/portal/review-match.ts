/* A file is submitted when the review list shows the id that it was sent under. A namesake there proves nothing. */
import { exactName, foldName } from './names';

export interface ReviewTarget {
  name: string;
  /** An empty one never matches. */
  id: string;
}

export interface ReviewAsset {
  fileId: string;
  originalName: string;
}

export interface ReviewMatch {
  confirmed: Map<string, string>;
  missing: ReviewTarget[];
  /** Of missing targets only. */
  sameNameOtherIds: Map<string, string[]>;
}

export interface PostVerifyResult {
  /** No longer on the uploads page. */
  verified: string[];
  leftovers: string[];
}

type IdMap = ReadonlyMap<string, string>;

export function matchReviewAssets(
  assets: readonly ReviewAsset[],
  targets: readonly ReviewTarget[],
): ReviewMatch {
  const listed = new Set(assets.map(({ fileId }) => fileId));
  const keyOf = (name: string) => foldName(exactName(name));
  const match: ReviewMatch = { confirmed: new Map(), missing: [], sameNameOtherIds: new Map() };
  for (const target of targets) {
    const { name, id } = target;
    if (id && listed.has(id)) {
      match.confirmed.set(name, id);
      continue;
    }
    match.missing.push(target);
    const namesakes = assets.filter(({ originalName }) => keyOf(originalName) === keyOf(name));
    const otherIds = new Set(namesakes.map(({ fileId }) => fileId));
    if (otherIds.size > 0) match.sameNameOtherIds.set(name, [...otherIds]);
  }
  return match;
}

export function describeSameNameOtherIds(
  targets: readonly ReviewTarget[],
  otherIds: ReadonlyMap<string, readonly string[]>,
): string[] {
  return targets.flatMap(({ name, id }) => {
    const others = otherIds.get(name)?.join(', ');
    return others
      ? `same name, different id — not this file: ${name} submitted ${id}, listing shows ${others}`
      : [];
  });
}

export function buildPageConfirmTargets(
  names: readonly string[],
  ids: IdMap,
): { targets: ReviewTarget[]; idless: string[] } {
  const targets = [...buildRecordedIdMap(names, ids)].map(([name, id]) => ({ name, id }));
  return { targets, idless: names.filter((name) => !ids.get(name)) };
}

/** A name without an id is decided by nothing, and a namesake's tile sends no confirmed file into the retry. */
export function splitPageVerification(
  { verified, leftovers }: PostVerifyResult,
  idless: readonly string[],
  review: ReviewMatch | null,
): PostVerifyResult {
  const hasId = (name: string) => !idless.includes(name);
  return {
    verified: verified.filter(hasId),
    leftovers: leftovers.filter((name) => hasId(name) && !review?.confirmed.has(name)),
  };
}

/** A review page that was read decides. Only without one does absence from the uploads page count. */
export function resolveVerifiedNames(
  matchedNames: readonly string[],
  uploadsGone: readonly string[],
  review: ReviewMatch | null,
): { verified: string[]; unknown: string[] } {
  if (!review) return { verified: [...uploadsGone], unknown: [] };
  return {
    verified: matchedNames.filter((name) => review.confirmed.has(name)),
    unknown: uploadsGone.filter((name) => !review.confirmed.has(name)),
  };
}

export function buildRecordedIdMap(names: readonly string[], ids: IdMap): Map<string, string> {
  return new Map(
    names.flatMap((name) => {
      const id = ids.get(name);
      return id ? [[name, id] as const] : [];
    }),
  );
}
