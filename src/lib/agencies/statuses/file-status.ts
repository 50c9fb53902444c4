import { TRACKED_AGENCIES, type TrackedAgency } from '../../../../common/agencies/agencies';
import { SUBMITTED_RANK, UPLOADED_RANK } from '../../../../common/agencies/statuses';
import type { EnrichedFile } from '../../../../common/library/records';
import type { SchedulableFile } from '../schedule-rules';

/* Where a file stands at a tracked agency, as its mark shows it and as it is sorted. */

export type StatusFile = SchedulableFile & Partial<Pick<EnrichedFile, `${TrackedAgency}FileId`>>;

export type GlyphStatus = 'uploaded' | 'submitted' | 'approved' | 'rejected';

/** Written out: a name that is put together for each of ten thousand files makes sorting several times dearer. */
const FIELDS = {
  adobe: { rank: 'adobeStatus', verdict: 'adobeApproval', id: 'adobeFileId' },
  shutterstock: { rank: 'shutterstockStatus', verdict: 'shutterstockApproval', id: 'shutterstockFileId' },
  getty: { rank: 'gettyStatus', verdict: 'gettyApproval', id: 'gettyFileId' },
} as const;

export const rankAt = (file: StatusFile, agency: TrackedAgency): number => file[FIELDS[agency].rank] ?? 0;

export function verdictAt(file: StatusFile, agency: TrackedAgency): 'approved' | 'rejected' | undefined {
  const verdict = file[FIELDS[agency].verdict];
  return verdict === 'approved' || verdict === 'rejected' ? verdict : undefined;
}

/** None before the file has left, whatever verdict is stored. */
export function agencyBadgeStatus(file: StatusFile, agency: TrackedAgency): GlyphStatus | undefined {
  const rank = rankAt(file, agency);
  if (rank < UPLOADED_RANK) return undefined;
  return verdictAt(file, agency) ?? (rank === UPLOADED_RANK ? 'uploaded' : 'submitted');
}

export function agencyStatusEntries(file: StatusFile): { agency: TrackedAgency; status: GlyphStatus }[] {
  return TRACKED_AGENCIES.flatMap((agency) => {
    const status = agencyBadgeStatus(file, agency);
    return status ? [{ agency, status }] : [];
  });
}

/** Without its id no verdict can be matched to the file. */
export function isAgencyIdMissing(file: StatusFile, agency: TrackedAgency): boolean {
  return !file[FIELDS[agency].id]?.trim();
}

/** None, new, uploaded, submitted, approved, rejected. */
export function agencySortRank(file: StatusFile, agency: TrackedAgency): number {
  const rank = rankAt(file, agency);
  if (rank < SUBMITTED_RANK) return rank;
  const verdict = verdictAt(file, agency);
  return verdict === 'rejected' ? 5 : verdict === 'approved' ? 4 : SUBMITTED_RANK;
}

export function msStatusSortRank(file: StatusFile): number {
  return Math.max(...TRACKED_AGENCIES.map((agency) => agencySortRank(file, agency)));
}
