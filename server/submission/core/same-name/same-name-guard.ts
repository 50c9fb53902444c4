/**
 * Some portals bind an upload to a waiting entry by its file name. Were an unsubmitted namesake there, or still on
 * its way, the metadata and the "submitted" stamp would go to the wrong picture.
 */

export type NameKeyOf = (name: string) => string;

/** A disk may store an accent apart from its letter, where the portal joins them. */
export function sameNameKey(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

/** One read of the portal's list of unsubmitted files. */
interface PendingListing {
  entries: readonly { originalName: string; id: string | number }[];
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
  remembered: ReadonlySet<string>;
  accepted: ReadonlySet<string>;
  keyOf?: NameKeyOf;
}

export function planSameNameGuard(input: SameNameInput): SameNamePlan {
  const { files, listing, remembered, accepted, keyOf = sameNameKey } = input;
  const listed = new Set<string>();
  const unaccepted = new Set<string>();
  for (const { originalName, id } of listing.entries) {
    const key = keyOf(originalName);
    listed.add(key);
    if (!accepted.has(String(id))) unaccepted.add(key);
  }

  function outcomeOf(key: string): keyof SameNamePlan {
    if (listed.has(key)) return unaccepted.has(key) ? 'onPortal' : 'lagging';
    if (remembered.has(key)) return 'mayArrive';
    return listing.complete ? 'proceed' : 'unchecked';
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
