/*
 * All that the Pond5 stand-in knows, and all that it can play. Faults of single files go by their name:
 * - refuse-*: the uploader reports an error
 * - slow-*: goes up bit by bit, for `delays.slowUploadMs`
 * - stall-*: stops halfway for ever
 * - lost-*: is uploaded and never listed
 * - locked-*: its box cannot be ticked
 */
import { randomUUID } from 'node:crypto';

export interface Clip {
  id: number;
  name: string;
  size: number;
  place: 'needs-edits' | 'review';
  title: string;
  description: string;
  keywords: string[];
  /** All cells of the CSV row that was last applied to it. */
  row?: Record<string, string>;
  /** So many reads of the listing do not show it yet. */
  hiddenReads: number;
}

export type Step = 'listing' | 'apply-form' | 'apply-result';

interface Plays {
  /** The session ends after so many more pages. */
  sessionEndsAfter?: number;
  /** A visitor who is signed out is sent to the home page, in place of seeing the form. */
  bouncesHome?: boolean;
  /** After `after` such pages a security check stands before every page until it is passed; once, or `times` times. */
  challenge?: { at: Step; after?: number; times?: number };
  /** The account prefers another language, so an address without "/en" loses its query. */
  prefersGerman?: boolean;
  uploadButton?: 'class-only' | 'missing';
  /** A lightbox covers the listing. */
  lightbox?: boolean;
  /** The listing has no ACTIONS controls. */
  noActions?: boolean;
  applyWithoutEffect?: boolean;
  /** Names that an apply passes over. */
  notApplied?: string[];
}

export type Pond5State = ReturnType<typeof newPond5State>;

export function newPond5State() {
  return {
    session: randomUUID() as string,
    /** What the cookie of the security check must hold, once one was raised. */
    clearance: undefined as string | undefined,
    nextId: 310_000_001,
    /** Oldest first. */
    clips: [] as Clip[],
    /** Every Apply-CSV form that was sent, with the lines of its result. */
    applies: [] as { command: string; csv: string; lines: string[] }[],
    /** The names of everything that was sent to the curator together. */
    submissions: [] as string[][],
    delays: { hiddenReads: 0, uploadMs: 0, slowUploadMs: 6000 },
    plays: {} as Plays,
  };
}

export function addClip(state: Pond5State, name: string, given: Partial<Clip> = {}): Clip {
  const clip: Clip = {
    id: state.nextId++,
    name,
    size: 1,
    place: 'needs-edits',
    title: '',
    description: '',
    keywords: [],
    hiddenReads: 0,
    ...given,
  };
  state.clips.push(clip);
  return clip;
}

/** Newest first. */
export function listedClips({ clips }: Pond5State): Clip[] {
  return clips.filter(({ place, hiddenReads }) => place === 'needs-edits' && !hiddenReads).reverse();
}
