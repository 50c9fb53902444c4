import { useSyncExternalStore } from 'react';
import { jobs } from '../lib/client/jobs-store';
import { pageQueryClient } from '../lib/client/query-client';
import { fileWork } from '../lib/files/file-work';
import { uploads } from '../lib/files/upload';
import { destinationRunsOf, goingRunId } from './runs/destinations/destination-runs';
import { countUntrackedRuns, onUntrackedRunsChange } from './runs/untracked/untracked-run';
import { submits } from './submit/run-lock';
import { allTasks, taskStore } from './tasks/task-store';
import { activeTaskCounts } from './tasks/task-views';

export interface ActiveWork {
  ai: number;
  submission: number;
  /** What is done with files for this window: imports, copies, moves and the like. A large edit counts as one. */
  files: number;
  total: number;
}

/**
 * What the end of the program would cut off. The uploads that are no tasks count as submissions: a file that is cut
 * off on its way stays on the other server as half a file, or is lost there.
 */
export function activeWork(): ActiveWork {
  const { ai, submission: tasks } = activeTaskCounts(allTasks());
  // While the AI has nothing to do, what waits for it waits for the user to resume or discard its job.
  const waiting = ai > 0 ? jobs.get().pendingAgencies.length : 0;
  const submission = submits.get().underWay + waiting + tasks + countUntrackedRuns() + countDestinationRuns();
  const { underWay, isWriting } = fileWork.get();
  const files = uploads.get().underWay + underWay + Number(isWriting);
  return { ai, submission, files, total: ai + submission + files };
}

export function useActiveTotal(): number {
  return useSyncExternalStore(subscribe, () => activeWork().total);
}

function subscribe(listener: () => void): () => void {
  const waysOut = [
    taskStore.subscribe(listener),
    jobs.subscribe(listener),
    submits.subscribe(listener),
    uploads.subscribe(listener),
    fileWork.subscribe(listener),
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
