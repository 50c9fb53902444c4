import type { TrackedAgency } from '../../../common/agencies/agencies';
import { submitFileKey } from '../../../common/jobs/submit-file-key';
import { normalizePath } from '../../../common/paths';
import { getActiveSubmitFileOwners } from '../status-controller/queue/submit-owners';
import { prepared } from '../storage/database';

/** Which files will reach an agency anyway, so that no second step is made for them. */

export interface LivePartition {
  /** The files that no live step carries, and their keys. */
  newFiles: string[];
  covered: string[];
  ownKeys: Set<string>;
  owners: Map<string, string>;
}

export function partitionLiveCovered(agency: TrackedAgency, folder: string, files: string[]): LivePartition {
  const owners = getActiveSubmitFileOwners(agency);
  const keys = files.map((file) => submitFileKey(folder, file));
  const isNew = (_: string, at: number) => !owners.has(keys[at]!);
  const covered = files.filter((file, at) => !isNew(file, at));
  return { newFiles: files.filter(isNew), covered, ownKeys: new Set(keys.filter(isNew)), owners };
}

/** The files that no schedule waits for. One that has failed holds nothing back. */
export function dropActivelyScheduled(agency: TrackedAgency, folder: string, files: string[]): string[] {
  const rows = prepared<{ path: string }>(
    `SELECT file_path AS path FROM scheduled_submissions
     WHERE agency = ? AND status IN ('pending', 'firing', 'snoozed')`,
  ).all(agency);
  if (rows.length === 0) return files;
  const scheduled = new Set(rows.map(({ path }) => normalizePath(path)));
  return files.filter((file) => !scheduled.has(submitFileKey(folder, file)));
}
