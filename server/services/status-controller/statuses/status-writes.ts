import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { FileIdEntry } from '../../../../common/agencies/statuses';
import type { StatusEvent } from '../../../../common/events';
import { debugLog } from '../../../lib/logger/debug-log';
import { markReportStale } from '../../reports/daily-report';
import { getDb } from '../../storage/database';
import { type HeldPath, type Holder, placeNow } from '../../storage/moved-files';
import { broadcast, broadcastFolderChanged, extractFolder } from '../broadcast';
import { markFileCompleted } from '../queue/processing-queue';
import { countAsKnown } from '../replaced-files';
import { bumpReportForSubmitted } from '../report-counts';
import { SUBMITTED_STATUSES } from './status-rank';
import {
  batchClearStatus,
  batchClearStatusAsync,
  batchSetFileIds,
  batchSetStatus,
  batchSetStatusAsync,
} from './status-store';

/* Every change of a file's status: stored first, then told. A write that fails tells nothing. */

/** What the agency itself has confirmed goes by way of `commitBatch`. */
export function setStatus(agency: TrackedAgency, paths: string[], status: string): number {
  const count = batchSetStatus(agency, paths, status);
  debugLog('db', `${agency} setStatus: ${count}/${paths.length} files → ${status}`);
  announce({ type: 'status:changed', agency, paths, status }, paths[0]);
  return count;
}

/** For whole folders: other requests are served between its transactions. */
export async function setStatusAsync(
  agency: TrackedAgency,
  paths: string[],
  status: string,
): Promise<number> {
  const count = await batchSetStatusAsync(agency, paths, status);
  debugLog('db', `${agency} setStatusAsync: ${count}/${paths.length} files → ${status}`);
  announce({ type: 'status:changed', agency, paths, status }, paths[0]);
  return count;
}

export function clearStatus(agency: TrackedAgency, paths: string[]): number {
  const count = batchClearStatus(agency, paths);
  markReportStale();
  debugLog('db', `${agency} clearStatus: ${count}/${paths.length} files`);
  announce({ type: 'status:cleared', agency, paths }, paths[0]);
  return count;
}

export async function clearStatusAsync(agency: TrackedAgency, paths: string[]): Promise<number> {
  const count = await batchClearStatusAsync(agency, paths);
  markReportStale();
  debugLog('db', `${agency} clearStatusAsync: ${count}/${paths.length} files`);
  announce({ type: 'status:cleared', agency, paths }, paths[0]);
  return count;
}

export function setFileIds(agency: TrackedAgency, entries: FileIdEntry[]): number {
  const count = batchSetFileIds(agency, entries);
  debugLog('db', `${agency} setFileIds: ${count}/${entries.length} entries`);
  announce({ type: 'status:fileids', agency, entries }, entries[0]?.filePath);
  return count;
}

interface CommitBatchOptions {
  agency: TrackedAgency;
  filePaths: HeldPath[];
  status: string;
  fileIdEntries?: (FileIdEntry & { filePath: HeldPath })[];
  /** Getty's batch on the portal; the other agencies keep none. */
  batchId?: string;
  /**
   * Whose paths these are: the agency's run unless given. Then an earlier run has sent them, and another photo may have
   * come into the place of one since.
   */
  holder?: Holder;
}

interface CommitBatchResult {
  statusCount: number;
  fileIdCount: number;
}

/** Records a batch that the portal has confirmed, wholly or not at all, wherever its files are by now. */
export function commitBatch(options: CommitBatchOptions): CommitBatchResult {
  const { agency, status, batchId, holder = agency } = options;
  const filePaths = options.filePaths.map((path) => placeNow(holder, path));
  const fileIdEntries = (options.fileIdEntries ?? []).map((entry) => ({
    ...entry,
    filePath: placeNow(holder, entry.filePath),
  }));
  const result = getDb().transaction(() => ({
    // First, since ids are stored only on rows that exist.
    statusCount: batchSetStatus(agency, filePaths, status, { batchId, isConfirmed: true }),
    fileIdCount: batchSetFileIds(agency, fileIdEntries),
  }))();
  if (options.holder === undefined) countAsKnown(filePaths);
  const { statusCount, fileIdCount } = result;
  debugLog('db', `${agency} commitBatch: ${statusCount} status → ${status}, ${fileIdCount} fileIds`);
  if (filePaths.length > 0) broadcast({ type: 'status:changed', agency, paths: filePaths, status });
  if (fileIdEntries.length > 0) broadcast({ type: 'status:fileids', agency, entries: fileIdEntries });
  announceFolderOf(filePaths[0]);
  // These no longer show as being submitted, while the rest of their run goes on.
  for (const path of filePaths) markFileCompleted(agency, path);
  if (SUBMITTED_STATUSES.has(status)) bumpReportForSubmitted(agency, filePaths);
  return result;
}

function announce(event: StatusEvent, firstPath: string | undefined): void {
  broadcast(event);
  announceFolderOf(firstPath);
}

function announceFolderOf(path: string | undefined): void {
  if (path !== undefined) broadcastFolderChanged(extractFolder(path));
}
