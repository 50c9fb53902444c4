import type { Database } from 'better-sqlite3';
import type { RetypeVerdict } from '../../../../common/library/records';
import { folderKey, isKeyAtOrUnder } from '../../../../common/paths';

/**
 * Whether a workspace may change its content type now. A submission fixes the type of its files when it
 * starts, so while one runs or waits, what was sent and what the library says would no longer agree.
 */
export function isRetypeBlocked(db: Database, workspacePath: string): RetypeVerdict {
  const workspace = folderKey(workspacePath);
  const isCovered = (row: { path: string }) => isKeyAtOrUnder(folderKey(row.path), workspace);

  // An AI step is no submission and blocks nothing.
  const submitting = db.prepare<[], { path: string }>(
    `SELECT DISTINCT folder AS path FROM jobs
     WHERE status IN ('running', 'stopping') AND EXISTS (
       SELECT 1 FROM job_steps WHERE job_id = jobs.id AND type IN ('adobe', 'shutterstock', 'getty'))`,
  );
  if (submitting.all().some(isCovered)) return { blocked: true, reason: 'active-submission' };

  const scheduled = db.prepare<[], { path: string }>(
    `SELECT file_path AS path FROM scheduled_submissions
     WHERE status IN ('pending', 'firing', 'snoozed', 'error')`,
  );
  if (scheduled.all().some(isCovered)) return { blocked: true, reason: 'scheduled-submission' };

  return { blocked: false };
}
