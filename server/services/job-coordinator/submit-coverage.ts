import type { TrackedAgency } from '../../../common/agencies/agencies';
import { submitFileKey } from '../../../common/jobs/submit-file-key';
import { normalizePath } from '../../../common/paths';
import { prepared } from '../storage/database';

/** Which files will reach an agency anyway, so that no second step is made for them. */

/**
 * The key of each file that a step will still submit, with the job of the newest such step. A stopping step does
 * not count, nor a waiting one that nothing will start.
 */
function getActiveSubmitFileOwners(agency: TrackedAgency): Map<string, string> {
  const rows = prepared<{ jobId: string; folder: string; files: string }>(
    `SELECT j.id AS jobId, folder, files FROM job_steps s JOIN jobs j ON j.id = job_id
     WHERE type = ? AND (j.status = 'running' AND s.status IN ('pending', 'queued', 'running')
       OR j.status = 'stopping' AND s.status = 'running')
     ORDER BY s.created_at, s.id`,
  ).all(agency);
  const owners = new Map<string, string>();
  for (const { jobId, folder, files } of rows) {
    for (const file of JSON.parse(files) as string[]) owners.set(submitFileKey(folder, file), jobId);
  }
  return owners;
}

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
