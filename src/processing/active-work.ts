import { useMemo, useSyncExternalStore } from 'react';
import { pageQueryClient } from '../lib/client/query-client';
import { destinationRunsOf, goingRunId } from './runs/destinations/destination-runs';
import { countUntrackedRuns, onUntrackedRunsChange } from './runs/untracked/untracked-run';
import { allTasks, taskStore } from './tasks/task-store';
import { type ActiveCounts, activeTaskCounts } from './tasks/task-views';

/**
 * What the end of the program would cut off. The uploads that are no tasks count as submissions: a file that is cut
 * off on its way stays on the other server as half a file, or is lost there.
 */
export function activeWork(): ActiveCounts {
  const { ai, submission, busy } = activeTaskCounts(allTasks());
  const uploads = countUntrackedRuns() + countDestinationRuns();
  return { ai, submission: submission + uploads, busy: busy || uploads > 0 };
}

export function useActiveWork(): ActiveCounts {
  const ai = useSyncExternalStore(subscribe, () => activeWork().ai);
  const submission = useSyncExternalStore(subscribe, () => activeWork().submission);
  return useMemo(() => ({ ai, submission, busy: ai + submission > 0 }), [ai, submission]);
}

function subscribe(listener: () => void): () => void {
  const waysOut = [
    taskStore.subscribe(listener),
    onUntrackedRunsChange(listener),
    destinationStore()?.subscribe(listener),
  ];
  return () => {
    for (const leave of waysOut) leave?.();
  };
}

function destinationStore() {
  const queryClient = pageQueryClient();
  return queryClient && destinationRunsOf(queryClient).store;
}

function countDestinationRuns(): number {
  const state = destinationStore()?.get();
  if (!state) return 0;
  return Object.keys({ ...state.runs, ...state.expected }).filter((id) => goingRunId(state, id)).length;
}
