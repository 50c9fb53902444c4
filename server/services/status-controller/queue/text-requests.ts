/*
 * The texts that pages have asked the AI for, by file. A request keeps its files until they are described. Whoever comes
 * to a file first, also for a submission or for Auto, describes it as its requests want, and they are done with it.
 */
import type { ProcessingQueueTask } from '../../../../common/jobs/queue';
import { normalizePath } from '../../../../common/paths';
import { announceChange } from './queue-news';
import { drop, holdersOf, keepFiles, recordOf, type TaskRecord } from './task-list';

export interface WantedTexts {
  /** In place of the folder's keywords, even when empty. */
  keywordsOverride?: string;
  /** Leaves what somebody has written. */
  onlyMissing?: boolean;
}

/** Describes the file as `own` and the requests for it want. One that comes meanwhile has it described once more. */
export async function describeAsRequested<Result>(
  path: string,
  own: WantedTexts,
  describe: (wanted: WantedTexts) => Promise<Result>,
): Promise<Result> {
  const requests = requestsFor(normalizePath(path));
  const result = await describe(joined([own, ...requests.map(wantedBy)]));
  for (const request of requests) leaveOut(request, normalizePath(path));
  return result;
}

/** Whether a page waits for these texts of a file, or for more. */
export function isRequested(key: string, { keywordsOverride, onlyMissing }: WantedTexts = {}): boolean {
  const requests = requestsFor(key);
  if (requests.length === 0) return false;
  const all = joined(requests.map(wantedBy));
  const hasKeywords = keywordsOverride === undefined || keywordsOverride === all.keywordsOverride;
  return hasKeywords && (onlyMissing || !all.onlyMissing);
}

/** Typed keywords count for most, then new texts, then what is missing. */
function joined(wanted: readonly WantedTexts[]): WantedTexts {
  const typed = wanted.flatMap(({ keywordsOverride }) => keywordsOverride ?? []);
  return { keywordsOverride: typed.at(-1), onlyMissing: wanted.every(({ onlyMissing }) => onlyMissing) };
}

/** Those that have yet to get the file described. */
function requestsFor(key: string): TaskRecord[] {
  return holdersOf(key).filter(
    ({ task: { type, stepId, status }, completedFiles }) =>
      type === 'ai' && !stepId && (status === 'queued' || status === 'running') && !completedFiles.has(key),
  );
}

const wantedBy = ({ task }: TaskRecord) => wantedTextsOf(task.options);

/** Of a task's options, as the page has sent them. */
export function wantedTextsOf({
  keywordsOverride,
  onlyMissing,
}: ProcessingQueueTask['options']): WantedTexts {
  return {
    keywordsOverride: typeof keywordsOverride === 'string' ? keywordsOverride : undefined,
    onlyMissing: onlyMissing === true,
  };
}

/** That of the run itself counts its files. */
function leaveOut(request: TaskRecord, described: string): void {
  const { task, keys } = request;
  if (task.status !== 'queued' || recordOf(task.id) !== request) return;
  keepFiles(request, (_, at) => keys[at] !== described);
  if (task.files.length === 0) drop(request);
  announceChange(task.folder);
}
