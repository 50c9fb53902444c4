/*
 * A restart empties the queue, and the steps of jobs are stored with these. What pages have asked the AI for is kept
 * here, so that the next start can ask whether the rest is to be described.
 */
import { isAbsolute, join } from 'node:path';
import type { ProcessingQueueTask } from '../../../../common/jobs/queue';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { listFileNotes, noteOfFiles } from '../../storage/file-notes';
import { forgetUnfinished } from '../../storage/unfinished-work';
import { allRecords, type TaskRecord } from './task-list';

const KIND = 'ai-task';

/** Its paths follow what is renamed and moved. */
export interface KeptAiTask extends Pick<ProcessingQueueTask, 'options' | 'batchGroup'> {
  folder: { absPath: string };
  /** Those without texts. */
  files: { absPath: string }[];
}

/** The notes as they were last written, by task. */
let written = new Map<string, string>();
let isEnding = false;

export function startKeepingAiTasks(): void {
  written = new Map();
  isEnding = false;
}

/** The program ends, and stops its runs. That is not the user's Stop: the notes stay as they are now. */
export function stopKeepingAiTasks(): void {
  keepAiTasks();
  isEnding = true;
}

/** To be called when the queue has changed. Nothing fails for it. */
export function keepAiTasks(): void {
  if (isEnding) return;
  try {
    const kept = new Map(
      allRecords()
        .filter(isToKeep)
        .map((record) => [record.task.id, noteOf(record)]),
    );
    for (const id of written.keys()) if (!kept.has(id)) forgetKept(id);
    for (const [id, note] of kept) {
      const text = JSON.stringify(note);
      if (written.get(id) === text) continue;
      noteOfFiles(KIND, id, note);
      written.set(id, text);
    }
  } catch (error) {
    debugError('jobs', `AI tasks could not be kept for a restart: ${errorText(error)}`);
  }
}

/** In the order in which they were asked for. */
export function listKeptAiTasks(): { id: string; note: KeptAiTask }[] {
  const order = new Intl.Collator('en', { numeric: true });
  return listFileNotes<KeptAiTask>(KIND).sort((a, b) => order.compare(a.id, b.id));
}

export function forgetKept(id: string): void {
  forgetUnfinished(KIND, id);
  written.delete(id);
}

function isToKeep({ task: { type, stepId, status } }: TaskRecord): boolean {
  return type === 'ai' && !stepId && (status === 'queued' || status === 'running');
}

function noteOf({ task, keys, completedFiles }: TaskRecord): KeptAiTask {
  const { folder, options, batchGroup } = task;
  const files = task.files.filter((_, at) => !completedFiles.has(keys[at]!));
  const placeOf = (file: string) => ({ absPath: isAbsolute(file) ? file : join(folder, file) });
  return { folder: { absPath: folder }, files: files.map(placeOf), options, batchGroup };
}
