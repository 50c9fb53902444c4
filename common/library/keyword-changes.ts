import { sanitizeMetadataText } from './metadata-text';

/** What an edit has done to a list of keywords, so that it can be done to what others have made of the list since. */
export interface KeywordChange {
  added: string[];
  removed: string[];
  /** The whole list, when more was done than adding at its end and taking away. */
  order?: string[];
}

type Keywords = readonly string[];

/**
 * From the list that was edited to `after`. Give several where it is not known yet which of them is stored, as while a
 * save is on its way: the change then leads from each to the same end.
 */
export function keywordChange(befores: readonly Keywords[], after: Keywords): KeywordChange {
  const isInAll = befores.map(holder);
  const isKept = holder(after);
  const change = {
    added: after.filter((keyword) => !isInAll.every((isIn) => isIn(keyword))),
    removed: [...new Set(befores.flat())].filter((keyword) => !isKept(keyword)),
  };
  const isPlain = befores.every((before) => isSame(changeKeywords(before, change), after));
  return isPlain ? change : { ...change, order: [...after] };
}

/** What others have added comes after what the user has put in order, and what they have taken away stays away. */
export function changeKeywords(stored: Keywords, { added, removed, order }: KeywordChange): string[] {
  const isRemoved = holder(removed);
  const kept = stored.filter((keyword) => !isRemoved(keyword));
  const isKept = holder(kept);
  if (!order) return [...kept, ...added.filter((keyword) => !isKept(keyword))];
  const [isAdded, isOrdered] = [holder(added), holder(order)];
  return [
    ...order.filter((keyword) => isKept(keyword) || isAdded(keyword)),
    ...kept.filter((keyword) => !isOrdered(keyword)),
  ];
}

/** Compares as the index stores them, which may be cleaner than what was typed. */
function holder(keywords: Keywords): (keyword: string) => boolean {
  const cleaned = new Set(keywords.map(sanitizeMetadataText));
  return (keyword) => cleaned.has(sanitizeMetadataText(keyword));
}

function isSame(a: Keywords, b: Keywords): boolean {
  return (
    a.length === b.length &&
    a.every((keyword, at) => sanitizeMetadataText(keyword) === sanitizeMetadataText(b[at]!))
  );
}
