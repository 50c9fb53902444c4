import { groupBy } from '../../../../common/group-by';

/** For telling files apart. Letter case counts, but a Mac's disk keeps apart the accents that the portal joins. */
export function exactName(name: string): string {
  return name.normalize('NFC');
}

/** Only for reporting namesakes: a file's fate follows its id. */
export function foldName(name: string): string {
  return name.toLowerCase();
}

interface Copies<Item> {
  /** One of each name. */
  own: Item[];
  /** Further copies of files that have landed more than once. */
  surplus: Item[];
  /** Names that two items bear, although the file was sent once. */
  shared: string[];
}

/**
 * Of the open files that the portal lists under our names. What was sent again may have landed twice, and its first copy
 * is the keeper. Otherwise the user has uploaded a namesake meanwhile, and nobody can tell which of them is ours.
 */
export function tellCopies<Item extends { originalName: string; id: string | number }>(
  items: readonly Item[],
  sentAgain: ReadonlySet<string> = new Set(),
): Copies<Item> {
  const copies: Copies<Item> = { own: [], surplus: [], shared: [] };
  const mayBeTwice = new Set([...sentAgain].map(exactName));
  // A list that shifts while it is read tells the same file again.
  const files = [...new Map(items.map((item) => [item.id, item])).values()];
  for (const [name, [first, ...others]] of groupBy(files, (file) => exactName(file.originalName))) {
    if (!first) continue;
    if (others.length > 0 && !mayBeTwice.has(name)) {
      copies.shared.push(first.originalName);
      continue;
    }
    copies.own.push(first);
    copies.surplus.push(...others);
  }
  return copies;
}

/** The listed items that bear one of our names, each respelled as we wrote that name. */
export function listedUnder<Item extends { originalName: string }>(
  names: Iterable<string>,
  listed: readonly Item[],
): Item[] {
  const ours = new Map([...names].map((name) => [exactName(name), name]));
  return listed.flatMap((item) => {
    const originalName = ours.get(exactName(item.originalName));
    return originalName === undefined ? [] : { ...item, originalName };
  });
}
