/*
 * Submissions that a page has queued wait for the AI work on their files. Every open page starts them by itself as
 * soon as it sees that work end, so what may go on is settled here, in the turn in which the AI work ends.
 * `job-coordinator/ai-dependents.ts` does the same for the steps of jobs.
 */
import { isAbsolute, join } from 'node:path';
import { DEPENDENCY_FAILED, type LeftBehind, type ProcessingQueueTask } from '../../../../common/jobs/queue';
import { normalizePath } from '../../../../common/paths';
import { debugLog } from '../../../lib/logger/debug-log';
import { announceChange } from './queue-news';
import { allRecords, holdersOf, keepFiles, type TaskRecord } from './task-list';
import { isRequested } from './text-requests';

export type WhyLost = Omit<LeftBehind, 'files'>;
type LostTextsHook = (paths: string[], why: WhyLost) => void;

let lostTexts: LostTextsHook | null = null;

/** For the steps of jobs. Hears of files for which pages wanted new texts that do not come any more. */
export function setLostTextsHook(hook: LostTextsHook | null): void {
  lostTexts = hook;
}

/** Files that the AI has left without texts stay behind. With all of them gone the submission has failed. */
export function leaveBehind(ai: TaskRecord, failedKeys: readonly string[], reason?: string): void {
  const failed = new Set(failedKeys);
  for (const submission of waitingFor([ai])) {
    const { task, keys } = submission;
    // One without a list stands for its whole folder, of which nothing can be left out.
    const isWhole = task.files.length === 0;
    const files = isWhole ? [...failed] : task.files.filter((_, at) => failed.has(keys[at]!));
    if (files.length === 0) continue;
    const before = task.leftBehind;
    task.leftBehind = { files: [...(before?.files ?? []), ...files], reason: reason ?? before?.reason };
    if (isWhole || files.length === task.files.length) end(submission, 'error');
    else keepFiles(submission, (_, at) => !failed.has(keys[at]!));
    tell(submission);
  }
  tellOfLostTexts(ai, failed, { reason });
}

/** Whoever stops AI work may do so because its texts are bad: nothing that waited for it goes on. */
export function endWithStoppedAi(ai: TaskRecord): void {
  const { batchGroup } = ai.task;
  const isOfRequest = ({ task }: TaskRecord) =>
    task.type === 'ai' && batchGroup !== undefined && task.batchGroup === batchGroup;
  for (const submission of waitingFor([ai, ...allRecords().filter(isOfRequest)])) {
    const { files, leftBehind } = submission.task;
    submission.task.leftBehind = { files: [...(leftBehind?.files ?? []), ...files], stopped: true };
    end(submission, 'stopped');
    tell(submission);
  }
  tellOfLostTexts(ai, new Set(ai.keys), { stopped: true });
}

function tellOfLostTexts(
  { task: { stepId, folder, files }, keys, completedFiles }: TaskRecord,
  failed: ReadonlySet<string>,
  why: WhyLost,
): void {
  const isLost = (key: string) => failed.has(key) && !completedFiles.has(key) && !isRequested(key);
  const lost = stepId ? [] : files.filter((_, at) => isLost(keys[at]!));
  const paths = lost.map((file) => (isAbsolute(file) ? file : join(folder, file)));
  if (paths.length > 0) lostTexts?.(paths, why);
}

/** A page may learn of the end of AI work, or remove it from its own list, before the server has settled it. */
export function waitsForAi({ task, keys }: TaskRecord): boolean {
  const isAtWork = ({ task: { type, status } }: TaskRecord) =>
    type === 'ai' && (status === 'queued' || status === 'running' || status === 'stopping');
  return isOfPage(task) && keys.some((key) => holdersOf(key).some(isAtWork));
}

/** The path keys of all that pages have yet to send. A submission without a list stands for its whole folder. */
export function placesOfSubmissions(): string[] {
  return allRecords()
    .filter(({ task }) => isOfPage(task) && task.status === 'queued')
    .flatMap(({ task, keys }) => (keys.length > 0 ? keys : normalizePath(task.folder)));
}

function waitingFor(aiWork: readonly TaskRecord[]): TaskRecord[] {
  const keys = new Set(aiWork.flatMap((ai) => ai.keys));
  const folders = new Set(aiWork.map(({ task }) => normalizePath(task.folder)));
  return allRecords().filter(
    ({ task, keys: own }) =>
      isOfPage(task) &&
      task.status === 'queued' &&
      (own.length > 0 ? own.some((key) => keys.has(key)) : folders.has(normalizePath(task.folder))),
  );
}

/** The steps of jobs are the coordinator's. */
function isOfPage({ type, stepId }: ProcessingQueueTask): boolean {
  return type !== 'ai' && !stepId;
}

function end({ task }: TaskRecord, status: 'error' | 'stopped'): void {
  task.status = status;
  if (status === 'error') task.error = DEPENDENCY_FAILED;
}

function tell(record: TaskRecord): void {
  record.lostAt = Date.now();
  const { id, type, status, folder, leftBehind } = record.task;
  const { files = [], stopped, reason = 'no reason' }: Partial<LeftBehind> = leftBehind ?? {};
  const why = stopped ? 'was stopped' : `failed (${reason})`;
  debugLog('jobs', `${type} task ${id} is ${status}: the AI work on ${files.length} files ${why}`);
  announceChange(folder);
}
