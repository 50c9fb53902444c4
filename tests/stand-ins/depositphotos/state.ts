/*
 * All that the Depositphotos stand-in knows, and all that it can play. Faults of single files go by their name:
 * - drop-*: leaves the FTP root and never shows up; the website takes it
 * - cut-*: the connection of its first attempt is reset, by FTP or at the website; FTP keeps the fragment
 * - empty-*: the website answers 200 without a body and makes no item
 * - mute-*: the same answer, but the item is made
 * - hang-*: the website never answers
 */
import { randomUUID } from 'node:crypto';

export type MediaType = 'image' | 'video';

export interface Item {
  id: number;
  name: string;
  type: MediaType;
  via: 'ftp' | 'website' | 'elsewhere';
  size: number;
  description: string;
  keywords: string[];
  editorial: boolean;
  nudity: boolean;
  /** So many reads of its tab do not show it yet. */
  hiddenReads: number;
  /** What so many reads still show of it after an import. */
  before?: { item: Item; reads: number };
}

export interface ParsedRow {
  name: string;
  cells: Record<string, string>;
  item?: Item;
  /** The codes of its conflicts, by field. */
  conflicts: Record<string, string[]>;
}

export interface Wizard {
  /** 1 idle, 2 parsing, 4 parsed with refusals, 5 parsed clean, 6 applying, 7 applied. A test may set it. */
  step: number;
  hasFormat?: boolean;
  /** Without them a busy wizard stays busy. */
  rows?: ParsedRow[];
  /** Until the parse or the apply ends. */
  readsLeft?: number;
}

interface Plays {
  /** The session ends after so many more requests. */
  sessionEndsAfter?: number;
  /** The user logs in as soon as a visible window shows the login page. */
  userLogsIn?: boolean;
  noToken?: boolean;
  /** So many pages of Unfinished each report another total. */
  changingTotals?: number;
  /** The status of an upload's answer that holds an item id. */
  uploadStatus?: number;
  applyNeverFinishes?: boolean;
  /** Names whose Editorial flag an apply does not take over. */
  keepsEditorial?: string[];
}

export type DepositphotosState = ReturnType<typeof newDepositphotosState>;

export function newDepositphotosState() {
  return {
    session: randomUUID() as string,
    token: randomUUID() as string,
    nextId: 7,
    /** Oldest first. */
    items: [] as Item[],
    /** The whole files in the FTP root, each with the number of listings that will still show it. */
    inFtp: new Map<string, number>(),
    /** The names that have had their cut. */
    wereCut: new Set<string>(),
    wizard: { step: 1 } as Wizard,
    /** Every CSV that Batch import took. */
    imports: [] as { name: string; text: string; isApplied: boolean }[],
    /** Counted in listings of the FTP root, reads of Unfinished, and reads of the wizard. */
    delays: { listings: 1, hiddenReads: 0, oldReads: 0, parseReads: 1, applyReads: 1 },
    plays: {} as Plays,
  };
}

export function mediaTypeOf(name: string): MediaType | undefined {
  if (/\.jpe?g$/i.test(name)) return 'image';
  return /\.(mp4|mov|avi|mkv)$/i.test(name) ? 'video' : undefined;
}

export function addItem(state: DepositphotosState, name: string, given: Partial<Item>): Item {
  const item: Item = {
    id: state.nextId++,
    name,
    type: mediaTypeOf(name) ?? 'image',
    via: 'elsewhere',
    size: 1,
    description: '',
    keywords: [],
    editorial: false,
    nudity: false,
    hiddenReads: state.delays.hiddenReads,
    ...given,
  };
  state.items.push(item);
  return item;
}

export function isCutNow({ wereCut }: DepositphotosState, name: string): boolean {
  if (!name.startsWith('cut-') || wereCut.has(name)) return false;
  wereCut.add(name);
  return true;
}
