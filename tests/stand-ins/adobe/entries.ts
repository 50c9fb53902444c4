/* The life of a file at the portal, and what its lists show of it. */
import { randomUUID } from 'node:crypto';
import { type AdobeEntry, type AdobeState, isAmong, type Place } from './state';

export const PAGE_SIZE = 100;
export const COMPLETE = 'state_data_complete';
export const FILE_TYPES = { photo: 1, illustration: 2, video: 4 };

const TREE_IDS = {
  Animals: 10001,
  'Buildings and Architecture': 10092,
  Business: 10162,
  Drinks: 10209,
  'The Environment': 10235,
  'States of Mind': 10255,
  Food: 10283,
  'Graphic Resources': 10432,
  'Hobbies and Leisure': 10486,
  Industry: 10556,
  Landscapes: 10584,
  Lifestyle: 10631,
  People: 10683,
  'Plants and Flowers': 10733,
  'Culture and Religion': 10778,
  Science: 10797,
  'Social Issues': 10834,
  Sports: 10868,
  Technology: 10927,
  Transport: 10958,
  Travel: 10988,
};

/**
 * The order of TREE_IDS matters: categoryId is the position in it, counted from 1, so Business,
 * the third, gets 3. A name put in the middle renumbers those after it.
 */
export const CATEGORIES = Object.entries(TREE_IDS).map(([name, treeId], index) => ({
  treeId,
  categoryId: index + 1,
  name,
}));

/**
 * `fields` is spread last and so wins over the defaults, including the status derived from
 * `place`. A `waits` passed in replaces the whole object, so it must carry all five counters.
 */
export function addEntry(state: AdobeState, name: string, fields: Partial<AdobeEntry> = {}): AdobeEntry {
  const isSent = fields.place && fields.place !== 'pending';
  const entry: AdobeEntry = {
    // The id stands first and the name after it, as readers of the page's text rely on.
    id: state.nextId++,
    uuid: randomUUID(),
    originalName: name.normalize('NFC'),
    status: isSent ? 'state_waiting_validation' : COMPLETE,
    category: null,
    contentType: /\.(mp4|mov|avi|mkv)$/i.test(name) ? FILE_TYPES.video : FILE_TYPES.photo,
    language: 2,
    isIcon: false,
    iconType: null,
    premiumLevelId: 0,
    isIncludedInSubmission: true,
    countryId: null,
    title: '',
    keywords: [],
    releases: [],
    isGenTech: false,
    isGenTechPropertyRelease: false,
    isIllustrative: false,
    place: 'pending',
    waits: { listing: 0, completion: 0, copy: 0, review: 0, flags: 0 },
    ...fields,
  };
  state.entries.push(entry);
  return entry;
}

/** A file has arrived, by either way. */
export function receive(state: AdobeState, name: string): void {
  const arrive = () => {
    const entry = addEntry(state, name, { status: 'state_uploaded' });
    // Sets just these two waits and leaves copy, review and flags at 0.
    Object.assign(entry.waits, { listing: state.delays.listing, completion: state.delays.completion });
    if (isAmong(state.plays.uploadIssues, entry)) entry.place = 'issues';
    return entry;
  };
  // The first arrival happens in any case; if `twice` matches it, the same name arrives again as a
  // second entry with its own id and uuid.
  if (isAmong(state.plays.twice, arrive())) arrive();
}

export function complete(state: AdobeState, entry: AdobeEntry): void {
  if (entry.status === 'state_uploaded' && !isAmong(state.plays.neverComplete, entry))
    entry.status = COMPLETE;
}

export function isPending(state: AdobeState, entry: AdobeEntry): boolean {
  return entry.place === 'pending' && entry.waits.listing <= 0 && !isAmong(state.plays.neverListed, entry);
}

/** Newest first, without letting time pass. */
export function listed(state: AdobeState, place: Place): AdobeEntry[] {
  // A file in review still shows among the pending ones while `waits.copy` is above 0, so it can
  // stand in both lists at once. A copy wait of 2 keeps it there for two reads of the first page.
  const isShown = (entry: AdobeEntry) => {
    if (place === 'pending')
      return isPending(state, entry) || (entry.place === 'review' && entry.waits.copy > 0);
    return entry.place === place && (place !== 'review' || entry.waits.review <= 0);
  };
  return state.entries.filter(isShown).reverse();
}

/** One page of a list. Time passes at the portal with each read of a first page. */
export function readList(state: AdobeState, place: Place, page = 1, limit = PAGE_SIZE) {
  const contentLimit = Math.min(limit, PAGE_SIZE);
  const all = listed(state, place);
  // Done before the rows are built, so this read already shows the new status.
  for (const entry of all) if (entry.waits.completion <= 0) complete(state, entry);
  const content = all.slice((page - 1) * contentLimit, page * contentLimit).map(rowOf);
  // Counted after the rows are made, so a wait of 1 still holds for this read.
  if (page === 1) for (const entry of state.entries) countRead(entry, place);
  const contentPages = Math.ceil(all.length / contentLimit);
  return {
    content,
    contentMeta: { contentPages, contentTotal: all.length, currentPage: page, contentLimit },
  };
}

function countRead({ waits }: AdobeEntry, list: Place): void {
  if (list === 'review') waits.review--;
  if (list !== 'pending') return;
  // The completion wait starts only once the listing wait is over. With both at 1, the first read
  // hides the file, the second lists it as uploaded and the third shows it complete.
  if (waits.listing-- <= 0) waits.completion--;
  waits.copy--;
  waits.flags--;
}

/**
 * While `waits.flags` is above 0, `formerFlags` covers the entry's current values in the row; the
 * entry itself stays as it is.
 */
export function rowOf({ place, cause: _cause, waits, formerFlags, ...row }: AdobeEntry) {
  return {
    ...row,
    ...(waits.flags > 0 && formerFlags),
    state_label: place === 'review' ? 'In review' : '',
  };
}
