/** For telling files apart. Letter case counts, but a Mac's disk keeps apart the accents that the portal joins. */
export function exactName(name: string): string {
  return name.normalize('NFC');
}

/** Only for reporting namesakes: a file's fate follows its id. */
export function foldName(name: string): string {
  return name.toLowerCase();
}

/** The first of each name is the keeper. */
export function dedupeByOriginalName<Item extends { originalName: string }>(
  items: readonly Item[],
): { unique: Item[]; surplus: Item[] } {
  const keepers = new Map<string, Item>();
  const surplus: Item[] = [];
  for (const item of items) {
    const name = exactName(item.originalName);
    if (keepers.has(name)) surplus.push(item);
    else keepers.set(name, item);
  }
  return { unique: [...keepers.values()], surplus };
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
