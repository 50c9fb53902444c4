import { type ReportAgency, type ReportMediaType, reportMediaType } from '../../../common/reports/report';
import { prepared } from '../storage/database';
import { sqlVerdictCells } from './report-rules';

/* From an agency's file ids to what the report counts. No id counts twice, and none that no file carries. */

interface ApprovalDayCell {
  day: string;
  mediaType: ReportMediaType;
  approved: number;
  rejected: number;
}

type MediaTypeCounts = Record<ReportMediaType, number>;

/** As one value, so that a list of any length fits into one statement. */
const IN_IDS = 'IN (SELECT value FROM json_each(?))';

/** Where a rebuild would count the stored verdicts of these ids. */
export function resolveApprovalDayCounts(
  agency: ReportAgency,
  fileIds: readonly string[],
): ApprovalDayCell[] {
  if (fileIds.length === 0) return [];
  return prepared<ApprovalDayCell>(sqlVerdictCells(agency, `verdict.file_id ${IN_IDS}`)).all(
    JSON.stringify(fileIds),
  );
}

export function resolveMediaTypeCounts(agency: ReportAgency, fileIds: readonly string[]): MediaTypeCounts {
  if (fileIds.length === 0) return countMediaTypes([]);
  const rows = prepared<{ path: string }>(
    `SELECT min(file_path) AS path FROM ${agency}_submissions
     WHERE file_id ${IN_IDS} AND file_id <> '' GROUP BY file_id`,
  ).all(JSON.stringify(fileIds));
  return countMediaTypes(rows.map((row) => row.path));
}

export function countMediaTypes(paths: readonly string[]): MediaTypeCounts {
  const counts = { photo: 0, video: 0 };
  for (const path of paths) counts[reportMediaType(path)] += 1;
  return counts;
}
