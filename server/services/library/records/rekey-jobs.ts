import { sourceKey } from '../../sources/workspaces';
import { repointTasks } from '../../status-controller/queue/processing-queue';
import { prepared } from '../../storage/database';
import { repointFileNotes } from '../../storage/file-notes';
import { rememberMove } from '../../storage/moved-files';
import { follow, jsonNameOf, nameOf, type Rebase, rebaserOf } from './rebase';
import { repointHistory } from './rekey-history';

interface StepRow {
  id: string;
  folder: string;
  files: string;
}

/**
 * Jobs that still wait, what runs have noted, and what the history offers to be sent again must find their files after
 * a file or folder has moved. To be called in the transaction that moves the other rows.
 */
export function repointJobs(oldPath: string, rebase: Rebase): void {
  const name = nameOf(oldPath);
  const nameInJson = jsonNameOf(oldPath);
  repointFileNotes(nameInJson, rebase);
  repointHistory(oldPath, rebase);

  const steps = prepared<StepRow>(
    `SELECT job_steps.id, folder, files FROM job_steps JOIN jobs ON jobs.id = job_id
     WHERE job_steps.status NOT IN ('done', 'stopped', 'error')`,
  ).all();
  for (const { id, folder, files } of steps) {
    // A step may list thousands of files, and most moves concern none of them.
    if (rebase(folder) === undefined && !files.toLowerCase().includes(nameInJson)) continue;
    const text = JSON.stringify(follow(rebase, name, folder, JSON.parse(files)).files);
    if (text !== files) prepared('UPDATE job_steps SET files = ? WHERE id = ?').run(text, id);
  }

  for (const { id, folder } of prepared<{ id: string; folder: string }>(
    'SELECT id, folder FROM jobs',
  ).all()) {
    const moved = rebase(folder);
    if (moved !== undefined) prepared('UPDATE jobs SET folder = ? WHERE id = ?').run(moved, id);
  }
}

/** The same for the queue and the runs in memory. Comes after that transaction, which could not take it back. */
export function repointQueue(oldPath: string, newPath: string, rebase = rebaserOf(oldPath, newPath)): void {
  rememberMove(oldPath, newPath);
  repointTaskFiles(oldPath, rebase);
}

/** The part of it that the queue shows. */
export function repointTaskFiles(oldPath: string, rebase: Rebase): void {
  repointTasks(sourceKey(oldPath), ({ folder, files }) => follow(rebase, nameOf(oldPath), folder, files));
}
