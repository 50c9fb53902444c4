/* The last good list of the releases lodged with each agency. It never expires. */

import { parseList } from '../../../common/json';
import type { PortalRelease, ReleaseList, ReleaseListAgency } from '../../../common/releases/portal-lists';
import { prepared } from '../storage/database';

/** A damaged list counts as none. */
export function readStoredReleaseList(agency: ReleaseListAgency): ReleaseList | undefined {
  const row = prepared<{ json: string; fetchedAt: number }>(
    'SELECT releases AS json, fetched_at AS fetchedAt FROM portal_release_lists WHERE agency = ?',
  ).get(agency);
  if (!row) return undefined;
  const releases = parseList(row.json) as ReleaseList['releases'] | undefined;
  return releases && { releases, fetchedAt: row.fetchedAt };
}

export function writeStoredReleaseList(
  agency: ReleaseListAgency,
  releases: readonly PortalRelease[],
  fetchedAt: number,
): void {
  prepared('INSERT OR REPLACE INTO portal_release_lists (agency, releases, fetched_at) VALUES (?, ?, ?)').run(
    agency,
    JSON.stringify(releases),
    fetchedAt,
  );
}
