import type { AGENCIES, TrackedAgency } from './agencies';

/** What an agency decided about a file. */
export type Verdict = 'approved' | 'rejected';

export function isVerdict(value: unknown): value is Verdict {
  return value === 'approved' || value === 'rejected';
}

/** A line of an agency's list of approved or rejected files. */
export interface ApprovalListItem {
  fileId: string;
  filePath: string;
  fileName: string;
  reason?: string;
  /** Shutterstock only. */
  dateSubmitted?: string;
  /** Adobe Stock only, which tells no day of review. */
  dateChecked?: string;
  /** Shutterstock and Getty. */
  dateReviewed?: string;
}

/** How the events of a check spell their agency. */
export type ApprovalStamp = (typeof AGENCIES)[TrackedAgency]['stamp'];

/** Pages of a hundred files, counted from 1. Both ends belong to it. */
export interface PageRange {
  startPage: number;
  endPage: number;
}

/** At Getty `page` counts the batches read, `totalPages` those to read, and `newCount` the files in the last few. */
export interface ApprovalPageEvent {
  type: 'check:page';
  agency: ApprovalStamp;
  page: number;
  totalPages?: number;
  newCount: number;
}

/** A run ends with one "done" or one "error". A stopped one may end with neither. */
export type ApprovalCheckEvent =
  | { type: 'check:start'; agency: ApprovalStamp }
  | ApprovalPageEvent
  /** The verdicts that are new; at Getty all that are stored. */
  | { type: 'check:done'; agency: ApprovalStamp; totalApproved: number; totalRejected: number }
  /** "throttled": the agency refused `page`, and will refuse its neighbours for a while. */
  | { type: 'check:error'; agency: ApprovalStamp; error: string; code?: 'throttled'; page?: number };

/** The body of POST check-approval. */
export interface ApprovalCheckRequest {
  maxPages?: number;
  /** Getty only: pages of its batch list. All unless given. */
  pages?: number[];
}

export interface ApprovalCheckStatus {
  /** Of the full check only. */
  running: boolean;
  /** When the last full check ended, in milliseconds; 0 for never. */
  lastFetchTime: number;
}

export interface ApprovalStopAnswer {
  success: true;
  aborted: string[];
}

export interface ApprovalListAnswer {
  items: ApprovalListItem[];
}

export interface ApprovalCounts extends Record<Verdict, number> {
  /** The submitted files whose id at the agency is known. */
  fileIdCount: number;
}

export interface ApprovalImportRequest {
  status: Verdict;
  content: string;
  filename: string;
}

export interface ApprovalImportAnswer {
  /** The ids that did not have this verdict yet. */
  imported: number;
  total: number;
}

export interface FileApproval {
  status: Verdict | 'pending';
  reason?: string;
  dateSubmitted?: string;
  dateReviewed?: string;
}

/** By file name. A file without an id at the agency is left out. */
export interface FolderApprovalsAnswer {
  approvals: Record<string, FileApproval>;
}

/** One page of Getty's batch list. It holds news when a tracked count is above the stored one. */
export interface GettyBatchPageSummary {
  page: number;
  batches: number;
  accepted: number;
  rejected: number;
  needsRevision: number;
  inReview: number;
  notSubmitted: number;
  /** Getty's counts for the batches that were submitted from here. */
  trackedAccepted: number;
  trackedRejected: number;
  /** What is stored of those batches. */
  dbApproved: number;
  dbRejected: number;
}

export interface GettyBatchPageCount {
  totalItems: number;
  totalPages: number;
  pageSize: number;
  pageSummaries: GettyBatchPageSummary[];
}
