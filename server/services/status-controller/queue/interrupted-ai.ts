/* The AI work of pages that was cut off by the end of the program. The user says whether it goes on. */
import { groupBy } from '../../../../common/group-by';
import type { InterruptedJob } from '../../../../common/jobs/jobs';
import { isPlaceOfDeleted } from '../../storage/moved-files';
import {
  forgetKept,
  type KeptAiTask,
  keepAiTasks,
  listKeptAiTasks,
  startKeepingAiTasks,
} from './kept-ai-tasks';
import { addTask } from './processing-queue';

let interrupted: ReadonlySet<string> = new Set();

export function recoverAiTasks(): void {
  startKeepingAiTasks();
  interrupted = new Set(listKeptAiTasks().map(({ id }) => id));
}

/** As the question to the user lists them: a large request is one, whatever number of tasks it was split into. */
export function getInterruptedAiWork(): InterruptedJob[] {
  return requests().map(([id, tasks]) => ({
    id,
    intent: 'ai-only',
    agency: null,
    folder: tasks[0]!.note.folder.absPath,
    totalFiles: countFiles(tasks),
  }));
}

/** Puts them back into the queue, from which any open page takes them up. */
export function resumeAiWork(): void {
  for (const [batchGroup, tasks] of requests()) {
    const batchGroupTotal = countFiles(tasks);
    for (const { note } of tasks) {
      const { folder, files, options } = note;
      const group = note.batchGroup ? { batchGroup, batchGroupTotal } : {};
      const paths = files.map(({ absPath }) => absPath);
      addTask({ type: 'ai', folder: folder.absPath, files: paths, options, ...group });
    }
  }
  // Before the old notes go, or another end at this moment would lose the work.
  keepAiTasks();
  discardAiWork();
}

/** Tells how many requests there were. */
export function discardAiWork(): number {
  const count = requests().length;
  for (const id of interrupted) forgetKept(id);
  interrupted = new Set();
  return count;
}

type Kept = { id: string; note: KeptAiTask };

function requests(): [id: string, tasks: Kept[]][] {
  if (interrupted.size === 0) return [];
  const left = listKeptAiTasks()
    .filter(({ id }) => interrupted.has(id))
    .map(({ id, note }) => ({ id, note: { ...note, files: note.files.filter(isThere) } }))
    .filter(({ note }) => note.files.length > 0);
  return groupBy(left, ({ id, note }) => note.batchGroup ?? id);
}

/** The user may delete some before the answer. */
const isThere = ({ absPath }: { absPath: string }) => !isPlaceOfDeleted(absPath);

function countFiles(tasks: readonly Kept[]): number {
  return tasks.reduce((total, { note }) => total + note.files.length, 0);
}
