import { isInfraError } from '../../../../common/ai/failures';
import type { PipelineOptions } from '../task';

const MAX_TEXT = 200;

export interface AiFailure {
  path: string;
  code?: string;
  /** What the server said of it. */
  text?: string;
  /** The model's server failed, not the file: worth another try. */
  isInfra: boolean;
  /** Those of its request. */
  options?: AiOptions;
}

type AiOptions = Pick<PipelineOptions, 'keywordsOverride' | 'onlyMissing'>;

/** What went wrong in one request for AI work, over all of its batches. */
export interface AiRunFailures {
  /** By path: a later failure of a file replaces the earlier one. */
  failures: Map<string, AiFailure>;
  unprocessed: Set<string>;
  /** The server's code for it, or a text. */
  stopReason: string | null;
  options: AiOptions;
}

export interface AiRunSummary {
  redoable: AiFailure[];
  contentErrors: AiFailure[];
  stopReason: string | null;
  total: number;
  redoablePaths: string[];
}

export const noFailures = (options: AiOptions): AiRunFailures => ({
  failures: new Map(),
  unprocessed: new Set(),
  stopReason: null,
  options,
});

export function recordFailure(record: AiRunFailures, path: string, code?: string, text?: string): void {
  record.failures.set(path, { path, code, text: text?.slice(0, MAX_TEXT), isInfra: isInfraError(code) });
}

export function recordUnprocessed(
  record: AiRunFailures,
  paths: readonly string[],
  stopReason: string | null,
): void {
  record.stopReason = stopReason;
  for (const path of paths) if (!record.failures.has(path)) record.unprocessed.add(path);
}

/** Null when there is nothing to tell. */
export function summarizeAiRun(record: AiRunFailures, total: number): AiRunSummary | null {
  const { options } = record;
  const failures = [...record.failures.values()].map((failure) => ({ ...failure, options }));
  const unprocessed = [...record.unprocessed].map((path) => ({ path, isInfra: true, options }));
  const redoable = [...failures.filter(({ isInfra }) => isInfra), ...unprocessed];
  const contentErrors = failures.filter(({ isInfra }) => !isInfra);
  const { stopReason } = record;
  if (redoable.length + contentErrors.length === 0 && stopReason === null) return null;
  const redoablePaths = [...new Set(redoable.map(({ path }) => path))];
  // Auto's runs are over in a moment, and the page may hear of the next one's file, too.
  const atLeast = redoablePaths.length + contentErrors.length;
  return { redoable, contentErrors, stopReason, total: Math.max(total, atLeast), redoablePaths };
}

/** Files that were tried again since, perhaps from another page, are told of anew if at all. Null when none is left. */
export function withoutFiles<Summary extends AiRunSummary>(
  summary: Summary,
  paths: ReadonlySet<string>,
): Summary | null {
  const isLeft = ({ path }: AiFailure) => !paths.has(path);
  const redoable = summary.redoable.filter(isLeft);
  const contentErrors = summary.contentErrors.filter(isLeft);
  const left = redoable.length + contentErrors.length;
  const gone = summary.redoable.length + summary.contentErrors.length - left;
  if (gone === 0) return summary;
  if (left === 0) return null;
  const redoablePaths = summary.redoablePaths.filter((path) => !paths.has(path));
  return { ...summary, redoable, contentErrors, redoablePaths, total: summary.total - gone };
}

/** Auto makes a run of each photo, and what nobody has read yet must not give way to the next one. */
export function joinSummaries(unread: AiRunSummary | null, next: AiRunSummary): AiRunSummary {
  const again = new Set([...next.redoable, ...next.contentErrors].map(({ path }) => path));
  const left = unread && withoutFiles(unread, again);
  if (!left) return next;
  return {
    redoable: [...left.redoable, ...next.redoable],
    contentErrors: [...left.contentErrors, ...next.contentErrors],
    stopReason: next.stopReason ?? left.stopReason,
    total: left.total + next.total,
    redoablePaths: [...left.redoablePaths, ...next.redoablePaths],
  };
}
