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
