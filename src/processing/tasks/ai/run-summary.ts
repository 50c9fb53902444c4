import { isInfraError } from '../../../../common/ai/failures';

export interface AiFailure {
  path: string;
  code?: string;
  /** The model's server failed, not the file: worth another try. */
  isInfra: boolean;
}

/** What went wrong in one request for AI work, over all of its batches. */
export interface AiRunFailures {
  /** By path: a later failure of a file replaces the earlier one. */
  failures: Map<string, AiFailure>;
  unprocessed: Set<string>;
  stopReason: string | null;
}

export interface AiRunSummary {
  redoable: AiFailure[];
  contentErrors: AiFailure[];
  stopReason: string | null;
  total: number;
  redoablePaths: string[];
}

export const noFailures = (): AiRunFailures => ({
  failures: new Map(),
  unprocessed: new Set(),
  stopReason: null,
});

export function recordFailure(record: AiRunFailures, path: string, code?: string): void {
  record.failures.set(path, { path, code, isInfra: isInfraError(code) });
}

export function recordUnprocessed(record: AiRunFailures, paths: readonly string[]): void {
  for (const path of paths) if (!record.failures.has(path)) record.unprocessed.add(path);
}

/** Null when there is nothing to tell. */
export function summarizeAiRun(record: AiRunFailures, total: number): AiRunSummary | null {
  const failures = [...record.failures.values()];
  const unprocessed = [...record.unprocessed].map((path) => ({ path, isInfra: true }));
  const redoable = [...failures.filter(({ isInfra }) => isInfra), ...unprocessed];
  const contentErrors = failures.filter(({ isInfra }) => !isInfra);
  const { stopReason } = record;
  if (redoable.length + contentErrors.length === 0 && stopReason === null) return null;
  const redoablePaths = [...new Set(redoable.map(({ path }) => path))];
  return { redoable, contentErrors, stopReason, total, redoablePaths };
}

/** Auto makes a run of each photo, and what nobody has read yet must not give way to the next one. */
export function joinSummaries(unread: AiRunSummary | null, next: AiRunSummary): AiRunSummary {
  if (!unread) return next;
  const again = new Set([...next.redoable, ...next.contentErrors].map(({ path }) => path));
  const isLeft = ({ path }: AiFailure) => !again.has(path);
  const redoable = [...unread.redoable.filter(isLeft), ...next.redoable];
  const contentErrors = [...unread.contentErrors.filter(isLeft), ...next.contentErrors];
  const repeated = [...unread.redoable, ...unread.contentErrors].filter((failure) => !isLeft(failure)).length;
  return {
    redoable,
    contentErrors,
    stopReason: next.stopReason ?? unread.stopReason,
    total: unread.total + next.total - repeated,
    redoablePaths: [...new Set(redoable.map(({ path }) => path))],
  };
}
