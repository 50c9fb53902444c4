import { useMemo, useSyncExternalStore } from 'react';
import { useSlotWaitAgencies } from '../../lib/client/jobs-store';
import { aiPathKey } from '../../lib/files/paths';
import { useField } from '../../lib/view/store';
import { useWatchedFilesInWork } from '../ai/watch';
import { applyRunOutcomes, useRunOutcomes } from './agency/run-outcomes';
import { foldersOf, isFinished, isUnderWay, isWaiting, type ProcessingTask } from './task';
import { allTasks, taskStore } from './task-store';
import { buildTaskViews, type TaskView } from './task-views';

/** Tasks change with every file of a run. Each hook here renders its reader only for what it answers. */

const useTasks = () => useField(taskStore, 'tasks');
export const usePipelineStates = () => useField(taskStore, 'pipelines');
export const useAiRunSummary = () => useField(taskStore, 'aiRunSummary');

function useOfTasks<Value extends string | number>(pick: (tasks: readonly ProcessingTask[]) => Value): Value {
  return useSyncExternalStore(taskStore.subscribe, () => pick(allTasks()));
}

/** One for each type that has tasks. */
export function useTaskViews(): TaskView[] {
  const tasks = useTasks();
  const pipelines = usePipelineStates();
  const slotWaits = useSlotWaitAgencies();
  const views = useMemo(() => buildTaskViews(tasks, pipelines, slotWaits), [tasks, pipelines, slotWaits]);
  const outcomes = useRunOutcomes(views);
  return useMemo(() => applyRunOutcomes(views, outcomes), [views, outcomes]);
}

export const useRunningCount = () => useOfTasks((tasks) => tasks.filter(isUnderWay).length);
export const useQueuedCount = () => useOfTasks((tasks) => tasks.filter(isWaiting).length);

/** The folders with work that is not over, in the form that `folderProcessingMarkers` reads. */
export function useProcessingPaths(): ReadonlySet<string> {
  const markers = useOfTasks((tasks) => {
    const active = tasks.filter((task) => !isFinished(task));
    const markersOf = (task: ProcessingTask) =>
      foldersOf(task).map((folder) => `${aiPathKey(folder)}/.${task.type === 'ai' ? 'ai' : 'submission'}`);
    return JSON.stringify([...new Set(active.flatMap(markersOf))]);
  });
  const watched = useWatchedFilesInWork();
  return useMemo(() => new Set<string>([...JSON.parse(markers), ...watched]), [markers, watched]);
}
