import { agencyKey, type TrackedAgency } from '../../../../common/agencies/agencies';
import type { ApprovalListItem } from '../../../../common/agencies/approvals';
import type { ReportMediaType } from '../../../../common/reports/report';
import { debugLog } from '../../../lib/logger/debug-log';
import { prepared } from '../../storage/database';
import { IN_LIST, withoutEmpty } from '../rows';

/**
 * What the three tables of verdicts have in common. A verdict belongs to the agency's id of a file, and outlives
 * the status row that led to it; lists and counts show only those that still have one.
 */

/** A member is there only when the agency has it and told it. */
export interface ApprovalEntry {
  status: string;
  /** Adobe Stock and Shutterstock. */
  reason?: string;
  /** Adobe Stock. */
  dateChecked?: string;
  /** Shutterstock, like the next two. */
  dateSubmitted?: string;
  dateReviewed?: string;
  dataCatalogMediaType?: ReportMediaType;
  /** Getty, like the next. */
  rejectionReason?: string;
  rejectionDate?: string;
}

export interface ApprovalListRange {
  /** Only verdicts written at or after this UTC time. Getty's list takes no notice of it. */
  since?: string;
  limit?: number;
  /** Counts only with a `limit`. */
  offset?: number;
}

export interface ApprovalReads {
  getAllIds(status: string): Set<string>;
  getApprovalCount(status: string): number;
  getApprovalForFileIds(fileIds: readonly string[]): Map<string, ApprovalEntry>;
  /** Newest first. */
  getApprovalList(status: string, range?: ApprovalListRange): ApprovalListItem[];
}

const COLUMNS = {
  adobe: {
    entry: 'rejection_reason AS reason, date_checked AS dateChecked',
    date: 'date_checked',
    listedDate: 'dateChecked',
    alsoListed: '',
  },
  shutterstock: {
    entry: `rejection_reason AS reason, date_submitted AS dateSubmitted, date_reviewed AS dateReviewed,
      iif(data_catalog_media_type IN ('photo', 'video'), data_catalog_media_type, NULL) AS dataCatalogMediaType`,
    date: 'date_reviewed',
    listedDate: 'dateReviewed',
    alsoListed: ', date_submitted AS dateSubmitted',
  },
  getty: {
    entry: 'rejection_reason AS rejectionReason, reviewed_date AS rejectionDate',
    date: 'reviewed_date',
    listedDate: 'dateReviewed',
    alsoListed: '',
  },
} satisfies Record<TrackedAgency, object>;

export function approvalReads(agency: TrackedAgency): ApprovalReads {
  const table = tableOf(agency);
  return {
    getAllIds(status) {
      const rows = prepared<{ file_id: string }>(`SELECT file_id FROM ${table} WHERE status = ?`).all(status);
      return new Set(rows.map((row) => row.file_id));
    },
    getApprovalCount: (status) =>
      prepared<{ count: number }>(`SELECT count(*) AS count ${fromJudgedFiles(agency)}`).get({ status })
        ?.count ?? 0,
    getApprovalForFileIds(fileIds) {
      const rows = prepared<ApprovalEntry & { fileId: string }>(
        `SELECT file_id AS fileId, status, ${COLUMNS[agency].entry} FROM ${table} WHERE file_id ${IN_LIST}`,
      ).all(JSON.stringify(fileIds));
      return new Map(rows.map(({ fileId, ...entry }) => [fileId, withoutEmpty(entry)]));
    },
    getApprovalList: (status, range = {}) =>
      agency === 'getty' ? readGettyList(status, range) : readList(agency, status, range),
  };
}

export function deleteVerdicts(agency: TrackedAgency, status: string): number {
  return prepared(`DELETE FROM ${tableOf(agency)} WHERE status = ?`).run(status).changes;
}

function readList(agency: TrackedAgency, status: string, range: ApprovalListRange): ApprovalListItem[] {
  const { date, listedDate, alsoListed } = COLUMNS[agency];
  const { since = '', limit, offset = 0 } = range;
  // A check writes a whole page at one time; the id keeps the pages of the list from overlapping.
  const rows = prepared<Omit<ApprovalListItem, 'fileName'>>(
    `SELECT verdict.file_id AS fileId, file_path AS filePath, rejection_reason AS reason,
       coalesce(${date}, checked_at) AS ${listedDate}${alsoListed}
     ${fromJudgedFiles(agency)} AND checked_at >= @since
     ORDER BY ${listedDate} DESC, verdict.file_id DESC LIMIT @limit OFFSET @offset`,
  ).all({ status, since, limit: limit ?? -1, offset: limit === undefined ? 0 : offset });
  return rows.map((row) => ({ ...withoutEmpty(row), fileName: fileNameOf(row.filePath) }));
}

function readGettyList(status: string, { limit, offset = 0 }: ApprovalListRange): ApprovalListItem[] {
  const started = Date.now();
  const items = readList('getty', status, { limit, offset });
  const took = Date.now() - started;
  debugLog(
    'getty',
    `getApprovalList: ${items.length} results in ${took}ms (limit=${limit}, offset=${offset})`,
  );
  return items;
}

/** Shared by count and list, so that the two always agree. */
function fromJudgedFiles(agency: TrackedAgency): string {
  return `FROM ${tableOf(agency)} AS verdict
    JOIN ${agencyKey(agency)}_submissions AS submission ON submission.file_id = verdict.file_id
    WHERE verdict.status = @status AND submission.file_id <> ''`;
}

function tableOf(agency: TrackedAgency): string {
  return `${agencyKey(agency)}_approval`;
}

/** Beside slashes, a backslash is part of a name. */
function fileNameOf(path: string): string {
  return path.slice(path.lastIndexOf(path.includes('/') ? '/' : '\\') + 1);
}
