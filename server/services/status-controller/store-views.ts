import type { TrackedAgency } from '../../../common/agencies/agencies';
import * as adobe from './approvals/adobe-approvals';
import { type ApprovalReads, approvalReads } from './approvals/approval-store';
import * as getty from './approvals/getty-approvals';
import * as shutter from './approvals/shutter-approvals';
import { type StatusReads, statusReads } from './statuses/status-store';

/*
 * An agency's tables, for runs and checks. The writes in here tell nobody and count nothing: they are for callers
 * that write often, and announce and count once for many.
 */

type StoreRead = StatusReads & ApprovalReads;

/** What is the same for all three. */
export function storeReadOf(agency: TrackedAgency): StoreRead {
  return { ...statusReads(agency), ...approvalReads(agency) };
}

export const adobeStoreRead = {
  ...storeReadOf('adobe'),
  batchUpsertApproval: adobe.batchUpsertApproval,
  batchUpsertRejectedWithDetails: adobe.batchUpsertRejectedWithDetails,
};

export const shutterStoreRead = {
  ...storeReadOf('shutterstock'),
  findUndecided: shutter.findUndecided,
  batchUpsertApprovedWithDates: shutter.batchUpsertApprovedWithDates,
  batchUpsertRejectedIncremental: shutter.batchUpsertRejectedIncremental,
};

export const gettyStoreRead = {
  ...storeReadOf('getty'),
  batchUpsertApproval: getty.batchUpsertApproval,
  batchUpsertRejectedWithDetails: getty.batchUpsertRejectedWithDetails,
  getBatchSubmissionInfo: getty.getBatchSubmissionInfo,
};
