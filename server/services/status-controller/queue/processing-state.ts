import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { ProcessingQueueTask } from '../../../../common/jobs/queue';
import { submitFileKey } from '../../../../common/jobs/submit-file-key';
import type { ProcessingState } from '../../../../common/library/records';
import { normalizePath } from '../../../../common/paths';
import { debugLog } from '../../../lib/logger/debug-log';
import { firstRecord, holdersOf } from './task-list';

interface FileProcessingInfo {
  state: ProcessingState;
  /** Null for AI work. */
  agency: TrackedAgency | null;
}

/** Of each file that belongs to queued or running work, keyed by the path as the caller wrote it. */
export function getProcessingInfoForFiles(paths: readonly string[]): Map<string, FileProcessingInfo> {
  const answer = new Map<string, FileProcessingInfo>();
  if (!firstRecord(({ status }) => status === 'queued' || status === 'running')) return answer;
  for (const path of paths) {
    const key = normalizePath(path);
    const task = decidingTask(key);
    if (task) answer.set(path, infoOf(task, key));
  }
  return answer;
}

/** The same without the agency. */
export function getProcessingStateForFiles(paths: readonly string[]): Map<string, ProcessingState> {
  const infos = getProcessingInfoForFiles(paths);
  if (infos.size > 0) debugLog('badge', `processing state: ${infos.size} of ${paths.length} files matched`);
  return new Map(Array.from(infos, ([path, { state }]) => [path, state]));
}

/** Every agency that is still to get a file from queued or running work, whatever else works on it. */
export function getAgenciesAtWork(path: string): TrackedAgency[] {
  const key = normalizePath(path);
  const agencies = holdersOf(key).flatMap(({ task: { type, status }, completedFiles }) =>
    type !== 'ai' && (status === 'queued' || status === 'running') && !completedFiles.has(key) ? type : [],
  );
  return [...new Set(agencies)];
}

/** The last running task that has the file before it, else the first queued one. */
function decidingTask(key: string): ProcessingQueueTask | undefined {
  let deciding: ProcessingQueueTask | undefined;
  for (const { task, completedFiles } of holdersOf(key)) {
    if (completedFiles.has(key)) continue;
    if (task.status === 'running' || (task.status === 'queued' && !deciding)) deciding = task;
  }
  return deciding;
}

function infoOf({ type, status, folder, currentFile }: ProcessingQueueTask, key: string): FileProcessingInfo {
  const runs = status === 'running';
  if (type !== 'ai') return { state: runs ? 'submitting' : 'submission-queued', agency: type };
  const hasItsTurn = runs && (!currentFile || submitFileKey(folder, currentFile) === key);
  return { state: hasItsTurn ? 'processing' : 'queued', agency: null };
}
