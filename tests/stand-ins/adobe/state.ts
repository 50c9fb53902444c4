/* All that the Adobe Stock stand-in knows, and every switch by which a test makes it misbehave. */
import { randomUUID } from 'node:crypto';

export type Place = 'pending' | 'review' | 'approved' | 'rejected' | 'issues' | 'deleted';

export interface ContentFlags {
  /** 1 photo, 2 illustration, 4 video. */
  contentType: number;
  isGenTech: boolean;
  isGenTechPropertyRelease: boolean;
  isIllustrative: boolean;
}

export interface AdobeEntry extends ContentFlags {
  id: number;
  uuid: string;
  originalName: string;
  status: string;
  category: number | null;
  language: number;
  isIcon: boolean;
  iconType: string | null;
  premiumLevelId: number;
  isIncludedInSubmission: boolean;
  countryId: number | null;
  title: string;
  keywords: string[];
  releases: number[];
  place: Place;
  /** The code of a rejection's cause. */
  cause?: number;
  /** How many more reads of its list each thing takes. */
  waits: { listing: number; completion: number; copy: number; review: number; flags: number };
  /** What the list goes on showing while a save settles. */
  formerFlags?: ContentFlags;
}

type Challenge = 'image-select' | 'caption';

/** File names, as the portal lists them. */
type Names = string[] | 'all';

interface Plays {
  /** The sign-in page lets a browser in again without asking. */
  renewsSilently?: boolean;
  /** The user sends each sign-in form once its field is filled. Else the test does, with `user.click('#continue')`. */
  userSendsSignIn?: boolean;
  /** Counted in requests that need the session. */
  sessionEndsAfter?: number;
  /** The `data-t` or the id of a control on the uploads page. */
  sessionEndsAtClick?: string;
  /** Clearance is refused although no human check is pending. */
  denied?: boolean;
  noToken?: boolean;

  neverListed?: Names;
  neverComplete?: Names;
  /** One delivery makes two entries. */
  twice?: Names;
  /** They land under "Upload issues". */
  uploadIssues?: Names;
  csvNeverDone?: boolean;
  flagsDoNotStick?: Names;
  /** By name: how often its id is answered among the errors. */
  failing: Record<'save' | 'submit' | 'delete', Record<string, number>>;
  /** Answered as submitted, yet they stay pending. */
  declined?: Names;
  /** Answered as submitted, and then in no list. */
  lost?: Names;
  /** 115: no payment provider, 116: the limit. `after` submits are carried out first. */
  refusal?: { code: 115 | 116; after?: number };
  /** The next submit is carried out, but answered like this. */
  submitAnswer?: 502 | 'never';
  deleteRefused?: boolean;

  /** A consent banner lies over the uploads page, and nobody answers it. */
  banner?: boolean;
  submitDisabled?: boolean;
  noBrowse?: boolean;
  noTerms?: boolean;
  missingControls?: ('ai' | 'editorial' | 'file-type')[];
  issuesTab?: 'without-link' | 'absent';
  /** The review page's tiles carry no data. */
  reviewUnreadable?: boolean;

  /** Later pages of the portfolio and the rejected list are answered 429. */
  throttledAfterPage?: number;
  wrongCurrentPage?: boolean;
  figuresMissing?: boolean;
  /** The dashboard shows the lifetime figures from the start. */
  opensOnLifetime?: boolean;
  /** It loads anew for them, and opens on these. */
  reloadsForLifetime?: 'total' | 'year';
}

export function newAdobeState() {
  return {
    account: { email: 'jane@stand-in.test', password: 'open-sesame-42' },
    session: 'first',
    /** Good for one write. */
    token: randomUUID() as string,
    nextId: 1_000_000_001,
    /** Oldest first. */
    entries: [] as AdobeEntry[],
    releases: [
      { id: 501, title: 'Ann Sample', creationDate: 1_700_000_000_000, isArchived: false, releaseState: 2 },
      { id: 502, title: 'Sample, Ben', creationDate: 1_710_000_000_000, isArchived: false, releaseState: 0 },
      { id: 503, title: 'Hidden', creationDate: 1_600_000_000_000, isArchived: true, releaseState: 2 },
      { id: 504, title: 'Unsigned', creationDate: 1_650_000_000_000, isArchived: false, releaseState: 3 },
    ],
    /** `month` is YYYY-MM. */
    sales: [] as { month: string; dollars: number; downloads: number }[],
    paidOut: 0,
    /** The human checks still to be passed. While there is one, nothing can be submitted. */
    challenges: [] as Challenge[],
    /** The pictures change with every answer. */
    answersGiven: 0,
    /** Status reads until the CSV job is done; undefined before the first job. */
    csvJob: undefined as number | undefined,
    /** In reads of the list concerned. Where `listing` or `completion` is Infinity, only a CSV brings it about. */
    delays: {
      listing: 0,
      completion: 1,
      /** A submitted file is still shown as pending. */
      copy: 0,
      /** A submitted file is not yet shown in review. */
      review: 0,
      /** Saved flags are not yet shown. */
      flags: 0,
      /** In status reads. */
      csvJob: 0,
      /** In milliseconds: the dashboard's change to the lifetime figures. */
      lifetimeMs: 1000,
      /** The dashboard's figures count up to their value. */
      countingMs: 0,
    },
    plays: { failing: { save: {}, submit: {}, delete: {} } } as Plays,
  };
}

export type AdobeState = ReturnType<typeof newAdobeState>;

export function isAmong(names: Names | undefined, { originalName }: AdobeEntry): boolean {
  return names === 'all' || (names?.includes(originalName) ?? false);
}
