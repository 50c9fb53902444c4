/*
 * All that the Getty stand-in knows, and all that it can play. Faults of single files go by their name:
 * - refuse-*: fails the validation
 * - slow-*: in flight for `delays.slowLoads` loads of its batch page
 * - noname-*: listed without a name for `delays.namelessReads` reads, while its card shows the name
 * - norelease-*: an association is answered 204 and not made
 */
import { randomUUID } from 'node:crypto';
import { LOGIN } from '../transfer/file-server';

export const SUBMISSION_TYPES = {
  istock_creative_still: { specificType: 'IstockCreativeStill', dateField: 'camera_shot_date' },
  istock_editorial_still: { specificType: 'IstockEditorialStill', dateField: 'camera_shot_date' },
  istock_creative_illustration: { specificType: 'IstockCreativeIllustration', dateField: 'created_date' },
  istock_creative_video: { specificType: 'IstockCreativeVideo', dateField: 'recorded_date' },
} as const;

export type SubmissionType = keyof typeof SUBMISSION_TYPES;
export type Place = 'pending' | 'review' | 'approved' | 'rejected' | 'revisable' | 'deleted';

export interface Batch {
  id: number;
  name: string;
  type: SubmissionType;
  createdAt: number;
  isDeleted?: boolean;
}

export interface Keyword {
  term: string;
  term_id?: string;
  valid?: boolean;
}

export interface Contribution {
  /** What the JSON routes take. */
  id: number;
  /** The file id, which is the number on a card. */
  masterId: number;
  batchId: number;
  name: string;
  place: Place;
  /** Absent while an entry of the upload API has no registered file. */
  file?: { size: number; via: 'page' | 'bucket' };
  /** By the portal's names: headline, caption, country_of_shoot, shot_speed and the date field of its type. */
  fields: Record<string, string>;
  keywords: Keyword[];
  loadsInFlight: number;
  namelessReads: number;
  /** Submitted, but its card does not say so yet. */
  isUnmarked?: boolean;
}

export interface Review {
  id: number;
  batchId: number;
  status: 'approved' | 'rejected' | 'revise' | 'cleared';
  updatedAt: number;
  contributionId: number;
  reasons: string[];
}

interface Release {
  id: number;
  batchId: number;
  /** As it was sent. */
  fields: Record<string, unknown>;
  contributionIds: number[];
}

export interface BucketObject {
  size: number;
  sha256: string;
  contentType: string;
  /** The size of each. */
  parts: number[];
  /** Kept of all but media. */
  bytes?: Buffer;
}

interface Plays {
  /** No page and no request is answered. */
  neverAnswers?: boolean;
  /** The session ends after so many more requests. */
  sessionEndsAfter?: number;
  /** The sign-in needs a tick that only `signInByHand` makes. */
  humanCheck?: boolean;
  /** A dialog swallows clicks on Create Batch until it is agreed to. */
  agreement?: boolean;
  /** A prompt covers the batches page. */
  notificationPrompt?: boolean;
  /** A consent banner lies over the list of batches and the page of each, and nobody answers it. */
  banner?: boolean;
  /** The cards of a batch carry another hook. */
  otherCards?: boolean;
  createButton?: 'no-hook' | 'missing';
  /** The account may open batches of these types only. */
  offers?: SubmissionType[];
  /** The language cookie changes nothing. */
  keepsLanguage?: boolean;
  submitDisabled?: boolean;
  deleteDisabled?: boolean;
  /** Names whose tiles do not heed a click. */
  stuckTiles?: string[];
  /** After Submit each load of the page marks one more card. */
  marksOneByOne?: boolean;
  /** So many parts are answered without an ETag. */
  partsWithoutEtag?: number;
  /** By file name: fields that an accepted bulk update leaves blank. A CSV template can still fill them. */
  leavesBlank: Record<string, string[]>;
  /** CSV templates are accepted and never imported. */
  ignoresCsv?: boolean;
  /** By batch id: the status that its contributions and reviews answer with. */
  batchStatus: Record<string, number>;
  /** By batch id: how long they take. */
  batchDelayMs: Record<string, number>;
  noSummaryLink?: boolean;
  /** The statement page has no list of months. */
  noStatementList?: boolean;
  /** Until the chosen statement comes, the page shows "Loading…" in place of the last one. */
  saysLoading?: boolean;
}

export type GettyState = ReturnType<typeof newGettyState>;

export function newGettyState() {
  return {
    account: { ...LOGIN },
    session: randomUUID() as string,
    preferences: { locale: 'en-US', page_size: 50 } as Record<string, unknown>,
    nextId: 7001,
    batches: [] as Batch[],
    contributions: [] as Contribution[],
    /** The names of every confirmed Submit. */
    submissions: [] as string[][],
    reviews: [] as Review[],
    releases: [] as Release[],
    templates: [] as { id: number; batchId: number; name: string; appliedKey?: string }[],
    /** By key. */
    objects: {} as Record<string, BucketObject>,
    suggestions: ['Outdoors', 'No People', 'Photography'],
    /** Dollars by YYYY-MM. */
    statements: {} as Record<string, number>,
    /**
     * `uploadMs` is what each file takes in the page; a reload meanwhile loses it. `markMs` is what each card of a loaded
     * page takes to say what it is, one after the other.
     */
    delays: { uploadMs: 0, slowLoads: 3, namelessReads: 20, statementMs: 200, filterMs: 300, markMs: 0 },
    plays: { leavesBlank: {}, batchStatus: {}, batchDelayMs: {} } as Plays,
  };
}
