/* The work of pages that was cut off by the end of the program. The user says whether it goes on. */
import { groupBy } from '../../../../common/group-by';
import type { InterruptedJob } from '../../../../common/jobs/jobs';
import { normalizePath } from '../../../../common/paths';
import { isPlaceOfDeleted } from '../../storage/moved-files';
import { forgetKept, type KeptTask, keepTasks, listKeptTasks, startKeepingTasks } from './kept-tasks';
import { addTask } from './processing-queue';

let interrupted: ReadonlySet<string> = new Set();

export function recoverTasks(): void {
  startKeepingTasks();
  interrupted = new Set(listKeptTasks().map(({ id }) => id));
}

/** As the question to the user lists them: a large request is one, whatever number of tasks it was split into. */
export function getInterruptedRequests(): InterruptedJob[] {
  return requests().map(([id, tasks]) => {
    const { type, folder } = tasks[0]!.note;
    const kind =
      type === 'ai'
        ? ({ intent: 'ai-only', agency: null } as const)
        : ({ intent: 'submit-only', agency: type } as const);
    return { id, ...kind, folder: folder.absPath, totalFiles: countFiles(tasks) };
  });
}

/** The keys of the files of which nobody knows, until the answer, whether pages still want new texts. */
export function textsAskedAbout(): ReadonlySet<string> {
  const notes = requests().flatMap(([, tasks]) => tasks.map(({ note }) => note));
  const files = notes.flatMap(({ type, files }) => (type === 'ai' ? files : []));
  return new Set(files.map(({ absPath }) => normalizePath(absPath)));
}

/** Puts them back into the queue, from which any open page takes them up. */
export function resumeRequests(): void {
  for (const [batchGroup, tasks] of requests()) {
    const batchGroupTotal = countFiles(tasks);
    for (const { note } of tasks) {
      const { type, folder, files, options, leftBehind } = note;
      const group = note.batchGroup ? { batchGroup, batchGroupTotal } : {};
      const paths = files.map(({ absPath }) => absPath);
      addTask({ type, folder: folder.absPath, files: paths, options, leftBehind, ...group });
    }
  }
  // Before the old notes go, or another end at this moment would lose the work.
  keepTasks();
  discardRequests();
}

/** Tells how many requests there were. */
export function discardRequests(): number {
  const count = requests().length;
  for (const id of interrupted) forgetKept(id);
  interrupted = new Set();
  return count;
}

type Kept = { id: string; note: KeptTask };

function requests(): [id: string, tasks: Kept[]][] {
  if (interrupted.size === 0) return [];
  const left = listKeptTasks()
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
