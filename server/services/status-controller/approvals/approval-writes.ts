import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { ReportMediaType } from '../../../../common/reports/report';
import { broadcast, broadcastFolderChanged } from '../broadcast';
import { bumpReportBy, bumpReportForApproval } from '../report-counts';
import * as adobe from './adobe-approvals';
import { deleteVerdicts } from './approval-store';
import * as getty from './getty-approvals';
import * as shutter from './shutter-approvals';

/* Verdicts with all that follows from them: stored, told, and added to today's report. */

const WRITE_BY_ID: Record<TrackedAgency, (fileIds: readonly string[], status: string) => number> = {
  adobe: adobe.batchUpsertApproval,
  shutterstock: shutter.batchUpsertApproval,
  getty: (fileIds, status) =>
    getty.batchUpsertApproval(
      fileIds.map((fileId) => ({ fileId })),
      status,
    ),
};

/** Every id is counted, so pass only those that did not have this verdict yet. */
export function setApproval(agency: TrackedAgency, fileIds: readonly string[], status: string): number {
  const count = WRITE_BY_ID[agency](fileIds, status);
  announceApprovals(agency);
  bumpReportForApproval(agency, fileIds, status);
  return count;
}

/** The report keeps its counts until it is rebuilt. */
export function clearApproval(agency: TrackedAgency, status: string): number {
  const count = deleteVerdicts(agency, status);
  announceApprovals(agency);
  return count;
}

/** Shutterstock's pages are read again and again: all entries are written, but only `newCount` are counted. */
export function upsertApprovedWithDates(
  entries: readonly shutter.ShutterApproval[],
  newCount = 0,
  mediaType: ReportMediaType = 'photo',
): number {
  const count = shutter.batchUpsertApprovedWithDates(entries);
  announceApprovals('shutterstock');
  bumpReportBy('shutterstock', 'approved', mediaType, newCount);
  return count;
}

/** Without `newCount`, the rows that changed are counted. */
export function upsertRejectedIncremental(
  entries: readonly shutter.ShutterRejection[],
  newCount?: number,
  mediaType: ReportMediaType = 'photo',
): number {
  const count = shutter.batchUpsertRejectedIncremental(entries);
  announceApprovals('shutterstock');
  bumpReportBy('shutterstock', 'rejected', mediaType, newCount ?? count);
  return count;
}

export function upsertDataCatalog(
  entries: readonly shutter.DataCatalogEntry[],
  newCount = 0,
  mediaType: ReportMediaType = 'photo',
): number {
  const count = shutter.batchUpsertDataCatalog(entries);
  announceApprovals('shutterstock');
  bumpReportBy('shutterstock', 'approved', mediaType, newCount);
  return count;
}

/** An agency's id is tied to no folder, so all of them may have changed. */
export function announceApprovals(agency: TrackedAgency): void {
  broadcast({ type: 'approval:changed', agency });
  broadcastFolderChanged('*');
}
