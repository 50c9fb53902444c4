import type { PortalRelease, ReleaseListFailure } from '../../../common/releases/portal-lists';

/** For one request. Whoever asks meanwhile waits for the same read, so it must end. */
export const RELEASE_READ_TIMEOUT_MS = 30_000;

/** Signing in again may mend "auth-failed", and will not mend "read-failed". */
export type ReleasesRead<Entry = PortalRelease> =
  { status: 'ok'; releases: Entry[] } | { status: 'auth-failed' | 'read-failed' };

/** What an agency brings so that its releases can be offered. */
export interface ReleaseListReader {
  /** On the saved cookies: no browser, no lock. */
  read(): Promise<ReleasesRead>;
  /** Where a hidden browser may renew a lost session, by the agency's sign-in rules. */
  reloginUrl?: string;
  failures: Record<ReleaseListFailure['reason'], string>;
}
