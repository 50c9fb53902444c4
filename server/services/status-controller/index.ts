/*
 * The way to all that is known of a file's fate at the tracked agencies, and the only way to change it.
 * The work that waits or runs is in `queue/`; what untracked agencies have received is in `upload-records.ts`.
 */

export type { AdobeRejection } from './approvals/adobe-approvals';
export type { ApprovalEntry } from './approvals/approval-store';
export * from './approvals/approval-writes';

export type { DataCatalogEntry, ShutterApproval, ShutterRejection } from './approvals/shutter-approvals';
export { subscribe } from './broadcast';
export { enrichFileStatuses, getSnapshot } from './file-status';
export * from './queue/processing-queue';
export * from './queue/processing-state';
export { bumpReportForApproval, bumpReportOnRecordedDays } from './report-counts';

export { statusRank } from './statuses/status-rank';
export type { Statuses } from './statuses/status-store';
export * from './statuses/status-writes';
export { deleteAllQueueRows, deleteQueueRowsByBatchIds, getAllQueueRows } from './statuses/submission-queue';
export * from './store-views';
