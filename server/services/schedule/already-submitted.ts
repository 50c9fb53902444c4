import { agencyKey, isTrackedAgency } from '../../../common/agencies/agencies';
import { SQL_SUBMITTED_STATUSES } from '../status-controller/statuses/status-rank';
import { getDb } from '../storage/database';
import { readRowsOfFiles } from '../storage/rows-of-files';

/** Those of the paths that the agency has, in the caller's order and spelling. Only tracked agencies have any. */
export function submittedAmong(agency: string, filePaths: readonly string[]): string[] {
  if (!isTrackedAgency(agency) || filePaths.length === 0) return [];
  const rowsAt = readRowsOfFiles(
    getDb(),
    filePaths,
    'status',
    `${agencyKey(agency)}_submissions ON file_path = asked.value AND status IN ${SQL_SUBMITTED_STATUSES}`,
  );
  return filePaths.filter((_, place) => rowsAt(place).length > 0);
}
