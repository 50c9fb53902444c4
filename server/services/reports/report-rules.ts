import { REPORT_VIDEO_EXTENSIONS, type ReportAgency } from '../../../common/reports/report';

/** How files are counted, as SQL. What these functions take goes into the text as it is: never request data. */

/**
 * Narrower than `SUBMITTED_STATUSES` on purpose: the report has left out "stamped", a word of early versions, since
 * its first count. With it, a rebuild would raise the figures of days long past.
 */
export const SQL_COUNTS_AS_SUBMITTED = "status IN ('completed', 'submitted')";

/** `reportMediaType` of a column. */
export function sqlReportMediaTypeExpr(pathColumn: string): string {
  const tests = REPORT_VIDEO_EXTENSIONS.map((extension) => `lower(${pathColumn}) LIKE '%${extension}'`);
  return `CASE WHEN ${tests.join(' OR ')} THEN 'video' ELSE 'photo' END`;
}

/** The local day of a stored time; null when SQLite cannot read it. */
export function sqlLocalDayExpr(timeColumn: string): string {
  return `date(${timeColumn}, 'localtime')`;
}

const REVIEW_TIME_COLUMNS: Partial<Record<ReportAgency, string>> = {
  shutter: 'date_reviewed',
  getty: 'reviewed_date',
};

/** A verdict counts on the day of its review where the agency tells that readably, else on the day it was read. */
function sqlApprovalBucketDayExpr(agency: ReportAgency, alias: string): string {
  const checked = sqlLocalDayExpr(`${alias}.checked_at`);
  const reviewed = REVIEW_TIME_COLUMNS[agency];
  return reviewed ? `coalesce(${sqlLocalDayExpr(`${alias}.${reviewed}`)}, ${checked})` : checked;
}

/**
 * Counts the verdicts that `condition` chooses from `verdict`, by day and media type. Several files may carry one
 * id: its verdict counts once, for the smallest path. A verdict on no file of ours counts nowhere.
 */
export function sqlVerdictCells(agency: ReportAgency, condition: string): string {
  const times = ['checked_at', REVIEW_TIME_COLUMNS[agency]].filter(Boolean).join(', ');
  // Finding a local day is the slowest step, and many verdicts share one time: those are added up first.
  return `
    WITH judged AS MATERIALIZED (
      SELECT ${times}, status,
        (SELECT min(file_path) FROM ${agency}_submissions INDEXED BY idx_${agency}_sub_file_id
         WHERE file_id = verdict.file_id) AS path
      FROM ${agency}_approval AS verdict
      WHERE ${condition} AND verdict.file_id <> ''
    ), by_time AS MATERIALIZED (
      SELECT ${sqlApprovalBucketDayExpr(agency, 'judged')} AS day, ${sqlReportMediaTypeExpr('path')} AS mediaType,
        sum(status = 'approved') AS approved, sum(status = 'rejected') AS rejected
      FROM judged WHERE status IN ('approved', 'rejected') AND path IS NOT NULL
      GROUP BY ${times}, mediaType
    )
    SELECT day, mediaType, sum(approved) AS approved, sum(rejected) AS rejected
    FROM by_time WHERE day IS NOT NULL GROUP BY day, mediaType`;
}
