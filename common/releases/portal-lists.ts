/** The releases that the contributor has lodged with an agency: /api/microstock/<agency>/releases[/refresh]. */

/** In the order in which they are shown. */
export const RELEASE_LIST_AGENCIES = ['adobe', 'shutterstock'] as const;
export type ReleaseListAgency = (typeof RELEASE_LIST_AGENCIES)[number];

export interface AdobeRelease {
  id: number;
  title: string;
  /** 0 when the portal gave none. */
  creationDate: number;
  /** -1 when unreadable. */
  releaseState: number;
  /** False when the portal said something of it that we cannot decode. */
  recognised: boolean;
}

export interface ShutterstockRelease {
  id: string;
  name: string;
  addedDate: string;
}

export type PortalRelease = AdobeRelease | ShutterstockRelease;

/** Status 200. */
export interface ReleaseList<Entry = PortalRelease> {
  releases: Entry[];
  /** Epoch milliseconds of the read's end. */
  fetchedAt: number;
}

/** Status 502. "auth": the user has to sign in to the agency. */
export interface ReleaseListFailure {
  error: string;
  reason: 'auth' | 'read';
}

export type ReleaseListReply<Entry = PortalRelease> = ReleaseList<Entry> | ReleaseListFailure;
