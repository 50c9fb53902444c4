import type { Database } from 'better-sqlite3';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { AGENCY_KEYS, type AgencyKey, agencyKey } from '../../../common/agencies/agencies';
import type { StatusEvent } from '../../../common/events';
import type { AgencySchedule, ImageStatus } from '../../../common/library/records';
import { getDb, prepared } from '../storage/database';
import { readRowsOfFiles } from '../storage/rows-of-files';
import { DIRECTLY_IN_FOLDER, folderBounds, UNDER_FOLDER } from '../storage/stored-paths';
import { agencyDatesOf } from './agency-dates';
import { getAgenciesAtWork, getProcessingInfoForFiles } from './queue/processing-state';
import { statusRank } from './statuses/status-rank';
import { batchGetUploadRecords } from './upload-records';

/** What every agency knows of each file, keyed by the paths as the caller spelled them. */
export function enrichFileStatuses(paths: readonly string[]): Map<string, ImageStatus> {
  if (paths.length === 0) return new Map();
  const db = getDb();
  const adobeAt = readSubmissions<AdobeRow>(db, paths, 'adobe', 'date_checked');
  const shutterAt = readSubmissions<ShutterRow>(
    db,
    paths,
    agencyKey('shutterstock'),
    'date_submitted, date_reviewed, data_catalog_media_type',
  );
  const gettyAt = readSubmissions<GettyRow>(db, paths, 'getty', 'reviewed_date, submission.batch_id');
  const schedulesAt = readSchedules(db, paths);
  const { untracked, destinations } = batchGetUploadRecords(db, paths);
  const processing = getProcessingInfoForFiles(paths);

  const statuses = new Map<string, ImageStatus>();
  for (const [place, path] of paths.entries()) {
    const [adobe, shutterstock, getty] = [adobeAt(place), shutterAt(place), gettyAt(place)];
    const [scheduled, uploads, ftpUploads] = [
      schedulesAt(place),
      untracked.get(path),
      destinations.get(path),
    ];
    // Members without a value are left out, which keeps long listings short.
    const status = { ...NOTHING_KNOWN };
    statuses.set(path, status);
    if (adobe) {
      status.adobeFileId = adobe.file_id || null;
      status.adobeStatus = statusRank(adobe.status);
      status.adobeApproval = adobe.verdict;
      if (adobe.rejection_reason) status.adobeRejectionReason = adobe.rejection_reason;
      if (adobe.date_checked) status.adobeRejectionDate = adobe.date_checked;
    }
    if (shutterstock) {
      const mediaType = shutterstock.data_catalog_media_type;
      status.shutterstockFileId = shutterstock.file_id || null;
      status.shutterstockStatus = statusRank(shutterstock.status);
      status.shutterstockApproval = shutterstock.verdict;
      if (shutterstock.rejection_reason) status.ssRejectionReason = shutterstock.rejection_reason;
      if (shutterstock.date_submitted) status.ssRejectionDateSubmitted = shutterstock.date_submitted;
      if (shutterstock.date_reviewed) status.ssRejectionDateReviewed = shutterstock.date_reviewed;
      if (mediaType === 'photo' || mediaType === 'video') status.ssDataCatalogMediaType = mediaType;
    }
    if (getty) {
      status.gettyFileId = getty.file_id || null;
      status.gettyBatchId = getty.batch_id || null;
      status.gettyStatus = statusRank(getty.status);
      status.gettyApproval = getty.verdict;
      if (getty.rejection_reason) status.gettyRejectionReason = getty.rejection_reason;
      if (getty.reviewed_date) status.gettyRejectionDate = getty.reviewed_date;
    }
    status.msStatus = Math.max(status.adobeStatus, status.shutterstockStatus, status.gettyStatus);
    const work = processing.get(path);
    if (work) {
      status.processingState = work.state;
      status.processingAgency = work.agency ?? null;
      status.processingAgencies = getAgenciesAtWork(path);
    }
    if (scheduled) status.scheduled = scheduled;
    if (uploads) status.untrackedUploads = uploads.agencies;
    if (ftpUploads) status.ftpUploads = ftpUploads;
    const agencyDates = agencyDatesOf({ adobe, shutterstock, getty }, uploads?.uploadedAt);
    if (agencyDates) status.agencyDates = agencyDates;
  }
  return statuses;
}

const NOTHING_KNOWN: ImageStatus = {
  adobeFileId: null,
  shutterstockFileId: null,
  gettyFileId: null,
  gettyBatchId: null,
  adobeStatus: 0,
  shutterstockStatus: 0,
  gettyStatus: 0,
  adobeApproval: null,
  shutterstockApproval: null,
  gettyApproval: null,
  msStatus: 0,
  processingState: null,
  processingAgency: null,
};

/** The files directly in the folder that a tracked agency knows, keyed by their stored paths. */
export function enrichFolderStatuses(folderPath: string): Map<string, ImageStatus> {
  const known = AGENCY_KEYS.map(
    (agency) => `SELECT file_path FROM ${agency}_submissions WHERE ${UNDER_FOLDER} AND ${DIRECTLY_IN_FOLDER}`,
  );
  const rows = prepared<{ file_path: string }>(known.join(' UNION ')).all(folderBounds(folderPath));
  return enrichFileStatuses(rows.map((row) => row.file_path));
}

/** The first frame of a status stream that follows a folder. */
export function getSnapshot(folderPath: string): StatusEvent {
  return { type: 'status:snapshot', statuses: Object.fromEntries(enrichFolderStatuses(folderPath)) };
}

/** A file's submission, with the agency's verdict on it when there is one. */
interface SubmissionRow {
  status: string;
  file_id: string | null;
  submitted_at: string | null;
  verdict: string | null;
  rejection_reason: string | null;
}

interface AdobeRow extends SubmissionRow {
  date_checked: string | null;
}

interface ShutterRow extends SubmissionRow {
  date_submitted: string | null;
  date_reviewed: string | null;
  data_catalog_media_type: string | null;
}

interface GettyRow extends SubmissionRow {
  reviewed_date: string | null;
  batch_id: string | null;
}

function readSubmissions<Row extends SubmissionRow>(
  db: Database,
  paths: readonly string[],
  agency: AgencyKey,
  columns: string,
): (place: number) => Row | undefined {
  const rowsAt = readRowsOfFiles<Row>(
    db,
    paths,
    `submission.status, submission.file_id, submitted_at,
     approval.status AS verdict, rejection_reason, ${columns}`,
    `${agency}_submissions AS submission ON file_path = asked.value
     LEFT JOIN ${agency}_approval AS approval ON approval.file_id = submission.file_id AND approval.file_id <> ''`,
  );
  return (place) => rowsAt(place)[0];
}

interface ScheduleRow {
  agency: TrackedAgency;
  scheduled_at: string;
  status: AgencySchedule['status'];
}

function readSchedules(
  db: Database,
  paths: readonly string[],
): (place: number) => ImageStatus['scheduled'] | null {
  const rowsAt = readRowsOfFiles<ScheduleRow>(
    db,
    paths,
    'agency, scheduled_at, status',
    `scheduled_submissions ON file_path = asked.value
     AND status IN ('pending', 'firing', 'snoozed', 'error') AND agency IN ('adobe', 'shutterstock', 'getty')`,
  );
  return (place) => {
    const rows = rowsAt(place);
    if (rows.length === 0) return null;
    return Object.fromEntries(
      rows.map(({ agency, scheduled_at, status }) => [agency, { scheduledAt: scheduled_at, status }]),
    );
  };
}
