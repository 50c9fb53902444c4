import { isAbsolute, join, relative, resolve } from 'node:path';
import { isKeyAtOrUnder } from '../../../../common/paths';
import { sourceKey } from '../../sources/workspaces';
import { repointTasks } from '../../status-controller/queue/processing-queue';
import { prepared } from '../../storage/database';
import { repointFileNotes } from '../../storage/file-notes';
import { rememberMove } from '../../storage/moved-files';

interface StepRow {
  id: string;
  folder: string;
  files: string;
}

/**
 * Jobs that still wait, and what runs have noted, must find their files after a file or folder has moved. To be
 * called in the transaction that moves the other rows.
 */
export function repointJobs(oldPath: string, rebase: Rebase): void {
  const name = nameOf(oldPath);
  const nameInJson = jsonNameOf(oldPath);
  repointFileNotes(nameInJson, rebase);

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
export function repointQueue(oldPath: string, newPath: string, rebase = rebaser(oldPath, newPath)): void {
  rememberMove(oldPath, newPath);
  repointTaskFiles(oldPath, rebase);
}

/** The part of it that the queue shows. */
export function repointTaskFiles(oldPath: string, rebase: Rebase): void {
  repointTasks(sourceKey(oldPath), ({ folder, files }) => follow(rebase, nameOf(oldPath), folder, files));
}

function follow(rebase: Rebase, movedName: string, oldFolder: string, entries: string[]) {
  const folder = rebase(oldFolder) ?? oldFolder;
  const files = entries.map((file) => {
    if (folder === oldFolder && !file.toLowerCase().includes(movedName)) return file;
    if (isAbsolute(file)) return rebase(file) ?? file;
    // A bare name counts from the job's folder. When the file has left that, only its full path still finds it.
    const moved = rebase(join(oldFolder, file)) ?? join(oldFolder, file);
    const name = relative(folder, moved);
    return name.startsWith('..') || isAbsolute(name) ? moved : name;
  });
  return { folder, files };
}

export type Rebase = (path: string) => string | undefined;

/** Gives the new path of what was moved, and nothing for what was not, however the path is spelled. */
function rebaser(oldPath: string, newPath: string): Rebase {
  const oldKey = sourceKey(oldPath);
  const depth = segmentsOf(oldPath).length;
  return (path) => {
    if (!isKeyAtOrUnder(sourceKey(path), oldKey)) return undefined;
    return join(newPath, ...segmentsOf(path).slice(depth));
  };
}

/** Only for paths that are spelled like the old one: another file or folder beside it has that name, too. */
function exactRebaser(oldPath: string, newPath: string): Rebase {
  const old = resolve(oldPath);
  return (path) => {
    const way = relative(old, path);
    return way.startsWith('..') || isAbsolute(way) ? undefined : join(newPath, way);
  };
}

export function rebaserOf(oldPath: string, newPath: string, hasNamesake = false): Rebase {
  return (hasNamesake ? exactRebaser : rebaser)(oldPath, newPath);
}

/** Every path that is or lies in what was moved holds this, unless it counts from a folder that moved too. */
function nameOf(path: string): string {
  return segmentsOf(path).at(-1)?.toLowerCase() ?? '';
}

/** The same for a search in JSON. */
export function jsonNameOf(path: string): string {
  return JSON.stringify(nameOf(path)).slice(1, -1);
}

function segmentsOf(path: string): string[] {
  return path.split(/[\\/]+/).filter((segment) => segment !== '');
}
