import type { TrackedAgency } from '../../../../common/agencies/agencies';
import { submitFileKey } from '../../../../common/jobs/submit-file-key';
import { prepared } from '../../storage/database';

/**
 * The key of each file that a step will still submit, with the job of the newest such step. A stopping step does
 * not count, nor a waiting one that nothing will start.
 */
export function getActiveSubmitFileOwners(agency: TrackedAgency): Map<string, string> {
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
