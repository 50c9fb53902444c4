/*
 * A restart empties the queue, and the steps of jobs are stored with these. What pages have queued by themselves is
 * kept here, so that the next start can ask whether the rest is to be done.
 */
import { isAbsolute, join } from 'node:path';
import type { ProcessingQueueTask } from '../../../../common/jobs/queue';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { listFileNotes, noteOfFiles } from '../../storage/file-notes';
import { forgetUnfinished } from '../../storage/unfinished-work';
import { allRecords, type TaskRecord } from './task-list';

/** Named when only AI work was kept. */
const KIND = 'ai-task';

/** Its paths follow what is renamed and moved. */
export interface KeptTask
  extends Pick<ProcessingQueueTask, 'type' | 'options' | 'batchGroup' | 'leftBehind'> {
  folder: { absPath: string };
  /** Those that are left to do. */
  files: { absPath: string }[];
}

/** The notes as they were last written, by task. */
let written = new Map<string, string>();
let isEnding = false;

export function startKeepingTasks(): void {
  written = new Map();
  isEnding = false;
}

/** The program ends, and stops its runs. That is not the user's Stop: the notes stay as they are now. */
export function stopKeepingTasks(): void {
  keepTasks();
  isEnding = true;
}

/** To be called when the queue has changed. Nothing fails for it. */
export function keepTasks(): void {
  if (isEnding) return;
  try {
    const kept = new Map(
      allRecords()
        .filter(isToKeep)
        .map((record) => [record.task.id, noteOf(record)] as const)
        .filter(([, { files }]) => files.length > 0),
    );
    for (const id of written.keys()) if (!kept.has(id)) forgetKept(id);
    for (const [id, note] of kept) {
      const text = JSON.stringify(note);
      if (written.get(id) === text) continue;
      noteOfFiles(KIND, id, note);
      written.set(id, text);
    }
  } catch (error) {
    debugError('jobs', `tasks could not be kept for a restart: ${errorText(error)}`);
  }
}

/** In the order in which they were asked for. */
export function listKeptTasks(): { id: string; note: KeptTask }[] {
  const order = new Intl.Collator('en', { numeric: true });
  return listFileNotes<KeptTask>(KIND)
    .map(({ id, note }) => ({ id, note: { ...note, type: note.type ?? 'ai' } }))
    .sort((a, b) => order.compare(a.id, b.id));
}

export function forgetKept(id: string): void {
  forgetUnfinished(KIND, id);
  written.delete(id);
}

function isToKeep({ task: { stepId, status } }: TaskRecord): boolean {
  return !stepId && (status === 'queued' || status === 'running');
}

function noteOf({ task, keys, completedFiles }: TaskRecord): KeptTask {
  const { type, folder, options, batchGroup, leftBehind } = task;
  const files = task.files.filter((_, at) => !completedFiles.has(keys[at]!));
  const placeOf = (file: string) => ({ absPath: isAbsolute(file) ? file : join(folder, file) });
  return { type, folder: { absPath: folder }, files: files.map(placeOf), options, batchGroup, leftBehind };
}
