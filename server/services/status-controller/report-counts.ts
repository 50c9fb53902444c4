import { agencyKey, type TrackedAgency } from '../../../common/agencies/agencies';
import { isVerdict, type Verdict } from '../../../common/agencies/approvals';
import { REPORT_MEDIA_TYPES, type ReportMediaType } from '../../../common/reports/report';
import { incrementApproved, incrementRejected, incrementSubmitted } from '../reports/daily-report';
import { countMediaTypes, resolveApprovalDayCounts, resolveMediaTypeCounts } from '../reports/report-lookups';
import { getDb } from '../storage/database';

/*
 * Adds what was just stored to the daily report. Nothing here knows what was counted before, so callers pass only
 * what is new. Nothing here fails: the write it follows stands, and the next rebuild sets the report right.
 */

export function bumpReportForSubmitted(agency: TrackedAgency, paths: readonly string[]): void {
  quietly(() => {
    const counts = countMediaTypes(paths);
    for (const type of REPORT_MEDIA_TYPES)
      if (counts[type] > 0) incrementSubmitted(agencyKey(agency), type, counts[type]);
  });
}

/** Counts them for today. */
export function bumpReportForApproval(
  agency: TrackedAgency,
  fileIds: readonly string[],
  status: string,
): void {
  if (!isVerdict(status)) return;
  quietly(() => {
    const counts = resolveMediaTypeCounts(agencyKey(agency), fileIds);
    for (const type of REPORT_MEDIA_TYPES) addVerdicts(agency, status, type, counts[type]);
  });
}

/** Counts the stored verdicts of these ids where a rebuild would: one given months ago lands on that day. */
export function bumpReportOnRecordedDays(agency: TrackedAgency, fileIds: readonly string[]): void {
  quietly(() => {
    for (const { day, mediaType, approved, rejected } of resolveApprovalDayCounts(
      agencyKey(agency),
      fileIds,
    )) {
      addVerdicts(agency, 'approved', mediaType, approved, day);
      addVerdicts(agency, 'rejected', mediaType, rejected, day);
    }
  });
}

/** For today, where the caller knows number and media type. */
export function bumpReportBy(
  agency: TrackedAgency,
  verdict: Verdict,
  mediaType: ReportMediaType,
  count: number,
): void {
  quietly(() => addVerdicts(agency, verdict, mediaType, count));
}

function addVerdicts(
  agency: TrackedAgency,
  verdict: Verdict,
  mediaType: ReportMediaType,
  count: number,
  day?: string,
): void {
  const increment = verdict === 'approved' ? incrementApproved : incrementRejected;
  if (count > 0) increment(agencyKey(agency), mediaType, count, day);
}

/** In one transaction, or a list that spans years would wait for the disk once for each of its days. */
function quietly(count: () => void): void {
  try {
    getDb().transaction(count)();
  } catch {
    // See above.
  }
}
