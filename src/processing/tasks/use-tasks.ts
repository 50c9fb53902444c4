import { useMemo, useSyncExternalStore } from 'react';
import { folderKey } from '../../../common/paths';
import { useSlotWaitAgencies } from '../../lib/client/jobs-store';
import { useField } from '../../lib/view/store';
import { useWatchedFilesInWork } from '../ai/watch';
import { applyRunOutcomes, useRunOutcomes } from './agency/run-outcomes';
import { foldersOf, isFinished, isUnderWay, isWaiting, type ProcessingTask } from './task';
import { ofAllTasks, taskStore } from './task-store';
import { buildTaskViews, type TaskView } from './task-views';

/* Tasks change with every file of a run. Each hook here renders its reader only for what it answers. */

const useTasks = () => useField(taskStore, 'tasks');
export const usePipelineStates = () => useField(taskStore, 'pipelines');
export const useAiRunSummary = () => useField(taskStore, 'aiRunSummary');

/** One for each type that has tasks. */
export function useTaskViews(): TaskView[] {
  const tasks = useTasks();
  const pipelines = usePipelineStates();
  const slotWaits = useSlotWaitAgencies();
  const views = useMemo(() => buildTaskViews(tasks, pipelines, slotWaits), [tasks, pipelines, slotWaits]);
  const outcomes = useRunOutcomes(views);
  return useMemo(() => applyRunOutcomes(views, outcomes), [views, outcomes]);
}

const runningCount = ofAllTasks((tasks) => tasks.filter(isUnderWay).length);
const queuedCount = ofAllTasks((tasks) => tasks.filter(isWaiting).length);
export const useRunningCount = () => useSyncExternalStore(taskStore.subscribe, runningCount);
export const useQueuedCount = () => useSyncExternalStore(taskStore.subscribe, queuedCount);

/** As a text, which stays the same from one state to the next. */
const activeFolderMarkers = ofAllTasks((tasks) => {
  const active = tasks.filter((task) => !isFinished(task));
  const markersOf = (tasks: readonly ProcessingTask[], marker: string) =>
    [...new Set(tasks.flatMap(foldersOf))].map((folder) => `${folderKey(folder)}/${marker}`);
  const [ai, others] = [active.filter(isAi), active.filter((task) => !isAi(task))];
  return JSON.stringify([...new Set([...markersOf(ai, '.ai'), ...markersOf(others, '.submission')])]);
});
const isAi = ({ type }: ProcessingTask) => type === 'ai';

/** The folders with work that is not over, in the form that `folderProcessingMarkers` reads. */
export function useProcessingPaths(): ReadonlySet<string> {
  const markers = useSyncExternalStore(taskStore.subscribe, activeFolderMarkers);
  const watched = useWatchedFilesInWork();
  return useMemo(() => new Set<string>([...JSON.parse(markers), ...watched]), [markers, watched]);
}
