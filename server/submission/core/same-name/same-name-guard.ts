/*
 * Some portals bind an upload to a waiting entry by its file name. Were an unsubmitted namesake there, or still on
 * its way, the metadata and the "submitted" stamp would go to the wrong picture.
 */

export type NameKeyOf = (name: string) => string;

/** A disk may store an accent apart from its letter, where the portal joins them. */
export function sameNameKey(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

interface ListedFile {
  originalName: string;
  id: string | number;
}

/** One read of the portal's list of unsubmitted files. */
interface PendingListing {
  entries: readonly ListedFile[];
  complete: boolean;
}

/** Each name of the chunk stands in one of the five lists. */
export interface SameNamePlan {
  proceed: string[];
  /** Refused: an unsubmitted namesake waits on the portal. */
  onPortal: string[];
  /** Refused: an earlier upload of the name is not accounted for. */
  mayArrive: string[];
  /** May go, with a warning: the list was not read to its end. */
  unchecked: string[];
  /** Only accepted copies are listed; they will leave the list. */
  lagging: string[];
  /** Remembered names that the list now shows. */
  arrivedKeys: string[];
}

interface SameNameInput {
  files: readonly string[];
  listing: PendingListing;
  /** What the last whole read has listed. Where this one is not whole, the user's own files there still count. */
  lastWhole?: readonly ListedFile[];
  remembered: ReadonlySet<string>;
  accepted: ReadonlySet<string>;
  keyOf?: NameKeyOf;
}

/**
 * Whether a name that is free by this read needs another: it was taken before, and each entry that leaves the list
 * between two pages lets one behind it slip by unread.
 */
export function mayHaveSlippedBy(
  files: readonly string[],
  { entries, pages }: { entries: readonly ListedFile[]; pages: number },
  lastWhole: readonly ListedFile[],
  keyOf: NameKeyOf = sameNameKey,
): boolean {
  const keysOf = (list: readonly ListedFile[]) =>
    new Set(list.map(({ originalName }) => keyOf(originalName)));
  const [before, now] = [keysOf(lastWhole), keysOf(entries)];
  return pages > 1 && files.map((name) => keyOf(name)).some((key) => before.has(key) && !now.has(key));
}

export function planSameNameGuard(input: SameNameInput): SameNamePlan {
  const { files, listing, lastWhole = [], remembered, accepted, keyOf = sameNameKey } = input;
  const listed = new Set<string>();
  const unaccepted = new Set<string>();
  for (const { originalName, id } of listing.entries) {
    const key = keyOf(originalName);
    listed.add(key);
    if (!accepted.has(String(id))) unaccepted.add(key);
  }
  const wereWaiting = lastWhole.filter(({ id }) => !accepted.has(String(id)));
  const listedBefore = new Set(wereWaiting.map(({ originalName }) => keyOf(originalName)));

  function outcomeOf(key: string): keyof SameNamePlan {
    if (listed.has(key)) return unaccepted.has(key) ? 'onPortal' : 'lagging';
    if (remembered.has(key)) return 'mayArrive';
    if (listing.complete) return 'proceed';
    return listedBefore.has(key) ? 'onPortal' : 'unchecked';
  }

  const keys = new Set(files.map((name) => keyOf(name)));
  const arrivedKeys = [...keys].filter((key) => listed.has(key) && remembered.has(key));
  const plan: SameNamePlan = {
    proceed: [],
    onPortal: [],
    mayArrive: [],
    unchecked: [],
    lagging: [],
    arrivedKeys,
  };
  for (const name of files) plan[outcomeOf(keyOf(name))].push(name);
  return plan;
}
