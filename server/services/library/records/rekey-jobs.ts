import { folderKey, isKeyAtOrUnder } from '../../../../common/paths';
import { repointTasks } from '../../status-controller/queue/processing-queue';
import { getDb, prepared } from '../../storage/database';
import { repointFileNotes } from '../../storage/file-notes';
import { rememberMove } from '../../storage/moved-files';
import { follow, jsonNameOf, markGone, nameOf, type Rebase, rebaserOf } from './rebase';
import { forgetInHistory, repointHistory } from './rekey-history';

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

  changeSteps((folder, files) => {
    // A step may list thousands of files, and most moves concern none of them.
    if (rebase(folder) === undefined && !files.toLowerCase().includes(nameInJson)) return files;
    return JSON.stringify(follow(rebase, name, folder, JSON.parse(files)).files);
  });

  for (const { id, folder } of prepared<{ id: string; folder: string }>(
    'SELECT id, folder FROM jobs',
  ).all()) {
    const moved = rebase(folder);
    if (moved !== undefined) prepared('UPDATE jobs SET folder = ? WHERE id = ?').run(moved, id);
  }
}

/**
 * Once files are gone, another program may bring new ones of their names, which nobody has asked to describe or send. To
 * be called once for all of them, since a job or a history row may name thousands. The files in a folder that is gone
 * stay: it may lie on a stick that was pulled out.
 */
export async function forgetInJobs(paths: readonly string[]): Promise<void> {
  if (paths.length === 0) return;
  const gone = new Set(paths.map(folderKey));
  getDb().transaction(() => {
    changeSteps((folder, files) => JSON.stringify(markGone(gone, folder, JSON.parse(files))));
  })();
  repointTasks(
    (key) => gone.has(key),
    ({ folder, files }) => ({ folder, files: markGone(gone, folder, files) }),
  );
  await forgetInHistory(gone);
}

/** Of the steps that are not over yet. `change` gets and gives the files as JSON. */
function changeSteps(change: (folder: string, files: string) => string): void {
  const steps = prepared<StepRow>(
    `SELECT job_steps.id, folder, files FROM job_steps JOIN jobs ON jobs.id = job_id
     WHERE job_steps.status NOT IN ('done', 'stopped', 'error')`,
  ).all();
  for (const { id, folder, files } of steps) {
    const changed = change(folder, files);
    if (changed !== files) prepared('UPDATE job_steps SET files = ? WHERE id = ?').run(changed, id);
  }
}

/** The same for the queue and the runs in memory. Comes after that transaction, which could not take it back. */
export function repointQueue(oldPath: string, newPath: string, rebase = rebaserOf(oldPath, newPath)): void {
  rememberMove(oldPath, newPath);
  repointTaskFiles(oldPath, rebase);
}

/** The tasks in memory, which the queue shows. */
export function repointTaskFiles(oldPath: string, rebase: Rebase): void {
  const oldKey = folderKey(oldPath);
  repointTasks(
    (key) => isKeyAtOrUnder(key, oldKey),
    ({ folder, files }) => follow(rebase, nameOf(oldPath), folder, files),
  );
}
