/* All that the Shutterstock stand-in holds, and every switch of it. Anything may be changed at any time. */
import { randomUUID } from 'node:crypto';

export type MediaType = 'photo' | 'video';

/** "catalog" is accepted for data licensing only, and is in no other list. */
export type Place =
  'not-submitted' | 'pending' | 'approved' | 'catalog' | 'rejected' | 'returned' | 'deleted';

export interface Asset {
  /** Of the upload, as the Not submitted list gives it. */
  id: string;
  /** From its submit on. */
  mediaId?: string;
  type: MediaType;
  place: Place;
  originalFilename: string;
  description: string;
  keywords: string[];
  /** Ids of the table of its type. */
  categories: string[];
  releases: number[];
  isAdult: boolean;
  isEditorial: boolean;
  isIllustration: boolean;
  reasons: string[];
  /** Times are milliseconds on the portal's clock. */
  uploadedAt: number;
  updatedAt: number;
  reviewedAt?: number;
  /** Looks at Not submitted that do not show it yet. */
  arrivesAfter: number;
  /** Looks at Not submitted that still show it although it has left. */
  lingers: number;
  /** Reads of the pending list until the review lists show it. */
  reviewListedAfter: number;
  /** What the next read of the Not submitted list still shows, after a write. */
  beforeWrite?: Asset;
}

type CsvField = 'description' | 'keywords' | 'categories' | 'marks';

/** Names are file names as they were sent. A look is one load of a Not submitted page or one read of its list. */
interface Plays {
  /** For so many looks the file is not there yet. */
  late?: Record<string, number>;
  /** Taken by the FTPS server and never seen again. */
  lost?: string[];
  twice?: string[];
  csvLoses?: Record<string, CsvField[]>;
  /** So many keywords of the portal's own are put behind those of the CSV. */
  extraKeywords?: Record<string, number>;
  /** So many are added at every refused submit. */
  growingKeywords?: Record<string, number>;
  /** How the list gives categories; names, unless given. Writes take ids only. */
  categoriesAs?: 'ids' | 'objects';
  /** Writes for these are answered with success and change nothing. */
  writesDoNotStick?: string[];
  /** These fail the validation whatever their metadata. */
  blocked?: string[];
  /** Shown when a selection fails the validation, which is otherwise refused without a word. */
  refusalToast?: string;
  /** The page says nothing of a submit that was taken, or met the limit. */
  noToasts?: boolean;
  rejectedAtOnce?: string[];
  approvedAtOnce?: string[];
  undeletable?: string[];
  /** For so many loads of the page. */
  noSubmitButton?: number;
  noDeleteButton?: number;
  /** The page has only the cards for which the screen has room. */
  drawsWhatFits?: boolean;
  noBuildId?: boolean;
  /** The dashboard has not rendered. */
  noFigures?: boolean;
  /** The review list, the portfolio and the catalog answer every page with their first. */
  repeatsPage?: boolean;
  /** So many more requests are let in. */
  sessionEndsAfter?: number;
  /** The user presses Log In as soon as the form is filled. */
  userSendsSignIn?: boolean;
}

export interface Submission {
  names: string[];
  outcome: 'accepted' | 'limit' | 'refused';
}

export type ShutterstockState = ReturnType<typeof newShutterstockState>;

export function newShutterstockState() {
  return {
    /** The value of the one cookie that is let in. */
    session: randomUUID() as string,
    /** Carries a sign-in from the sign-in site to the portal, once. */
    ticket: undefined as string | undefined,
    buildId: `build-${randomUUID()}`,
    /** Any other than English is served in German words. */
    locale: 'en',
    /** The portal's clock minus this computer's. */
    clockOffsetMs: 0,
    freeSlots: { photo: 500, video: 100 },
    /** Oldest first. */
    assets: [] as Asset[],
    nextId: 7_000_001,
    nextMediaId: 2_400_000_001,
    submissions: [] as Submission[],
    releases: [
      { id: '7', name: 'Ann Miller', addedDate: '2025-03-04', visible: '1', type: 'model' },
      { id: '9', name: 'Ben Okafor', addedDate: '2025-06-17', visible: '1', type: 'model' },
      { id: '11', name: 'Old mill', addedDate: '2025-07-01', visible: '1', type: 'property' },
      { id: '12', name: 'Archived', addedDate: '2024-01-09', visible: '0', type: 'model' },
    ],
    /** `month` is YYYY-MM. What the running month has earned is the unpaid balance. */
    sales: [] as { month: string; dollars: number; downloads: number }[],
    delays: {
      /** Looks until a stored file has a card. */
      arrival: 0,
      /** Looks until a submitted or deleted card is gone. */
      leaving: 0,
      /** Reads of the pending list until a submitted file is in the review lists. */
      reviewList: 0,
    },
    plays: {} as Plays,
  };
}

export function portalNow(state: ShutterstockState): number {
  return Date.now() + state.clockOffsetMs;
}
