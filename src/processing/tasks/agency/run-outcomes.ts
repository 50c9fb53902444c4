import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import { fetchSubmissionHistory, type HistoryRun, historyKey } from '../../../lib/jobs/history';
import { isFinished, type RunCounts } from '../task';
import type { RunSummary } from '../task-status';
import { sumRunCounts, type TaskView, viewOf } from '../task-views';

/** How a run went is what its history says: the page may have joined late, or seen only the error at the end. */
export interface RunOutcome {
  /** The history was read. */
  resolved: boolean;
  unreadable?: boolean;
  /** Of all the runs that the view stands for. */
  counts?: RunCounts;
  /** Those of them in which files failed. */
  failedRunIds?: string[];
  /** When the last read ended, well or not. */
  readAt: number;
}

type RunOutcomes = Record<TrackedAgency, RunOutcome>;

const FRESH_MS = 30_000;

/** What was read before the last of the runs ended does not have it yet. */
const runOutcomeQueryKey = (agency: TrackedAgency, runIds: string) =>
  [...historyKey(agency), 'run-outcome', runIds] as const;

export function useRunOutcomes(views: readonly TaskView[]): RunOutcomes {
  const adobe = useAgencyRunOutcome('adobe', views);
  const shutterstock = useAgencyRunOutcome('shutterstock', views);
  const getty = useAgencyRunOutcome('getty', views);
  return useMemo(() => ({ adobe, shutterstock, getty }), [adobe, shutterstock, getty]);
}

function useAgencyRunOutcome(agency: TrackedAgency, views: readonly TaskView[]): RunOutcome {
  const view = viewOf(views, agency);
  const terminal = view !== undefined && isFinished(view);
  // As a text, which stays the same from one view to the next.
  const runIds = view?.finishedRunIds?.join(' ') ?? '';
  const queryClient = useQueryClient();
  const { data, isError, dataUpdatedAt, errorUpdatedAt } = useQuery({
    queryKey: runOutcomeQueryKey(agency, runIds),
    queryFn: () => fetchSubmissionHistory(agency),
    enabled: terminal,
    staleTime: FRESH_MS,
  });
  // The list of the history too. Of several readers, the first one's request serves all.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a run may end before it was ever seen under way
  useEffect(() => {
    if (terminal)
      void queryClient.invalidateQueries({ queryKey: historyKey(agency) }, { cancelRefetch: false });
  }, [terminal, runIds, agency, queryClient]);

  const readAt = Math.max(dataUpdatedAt, errorUpdatedAt);
  return useMemo(() => {
    if (terminal && isError) return { resolved: false, unreadable: true, readAt };
    if (!terminal || !data) return { resolved: false, readAt };
    const ids = runIds.split(' ');
    const records = data.filter(({ runId }) => runId && ids.includes(runId));
    const failedRunIds = records.flatMap(({ failed, runId }) => (failed > 0 && runId) || []);
    return { resolved: true, readAt, counts: sumRunCounts(records.map(countsOf)), failedRunIds };
  }, [terminal, isError, data, runIds, readAt]);
}

function countsOf({ batchCount, submitted, failed, skipped }: HistoryRun): RunCounts {
  return { attempted: batchCount, succeeded: submitted, failed, deferred: skipped };
}

export function applyRunOutcomes(views: TaskView[], outcomes: RunOutcomes): TaskView[] {
  const applied = views.map((view): TaskView => {
    if (view.type === 'ai' || !isFinished(view)) return view;
    // A run that skipped every file has no row, and must not look like one that sent them. Nor may a dry run have one
    // for what it has uploaded.
    const { resolved, counts } = outcomes[view.type];
    if (!resolved || !counts) return view;
    const known = (view.dryRuns && view.runCounts?.attempted) || 0;
    const incomplete = view.runCounts?.incomplete ?? 0;
    const attempted = counts.attempted + incomplete;
    const runCounts = { ...counts, attempted, deferred: counts.deferred + incomplete, incomplete };
    if (attempted < known) return view;
    // A run leaves out of its own count what it has found in review. That was submitted all the same.
    const isRefuted = view.isErrorConcluded && counts.succeeded > 0;
    return { ...view, runCounts, ...(isRefuted && { status: 'done', error: null }) };
  });
  return applied.some((view, at) => view !== views[at]) ? applied : views;
}

/** Nothing as long as the history has not been asked. */
export function outcomeCounts(outcome: RunOutcome, summary?: RunSummary | null): RunSummary | undefined {
  const { counts, resolved, unreadable } = outcome;
  if (counts) return { submitted: counts.succeeded, failed: counts.failed, totalFiles: counts.attempted };
  return ((resolved || unreadable) && summary) || undefined;
}

export function isOutcomeReadAfter(
  { counts, resolved, unreadable, readAt }: RunOutcome,
  time: number,
): boolean {
  return Boolean(counts || resolved || unreadable) && readAt > time;
}
