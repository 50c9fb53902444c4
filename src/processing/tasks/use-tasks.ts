import { useMemo, useSyncExternalStore } from 'react';
import { useSlotWaitAgencies } from '../../lib/client/jobs-store';
import { aiPathKey } from '../../lib/files/paths';
import { useField } from '../../lib/view/store';
import { useWatchedFilesInWork } from '../ai/watch';
import { applyRunOutcomes, useRunOutcomes } from './agency/run-outcomes';
import { foldersOf, isFinished, isUnderWay, isWaiting, type ProcessingTask, pathKeysOf } from './task';
import { allTasks, taskStore } from './task-store';
import { type ActiveCounts, activeTaskCounts, buildTaskViews, type TaskView } from './task-views';

/** Tasks change with every file of a run. Each hook here renders its reader only for what it answers. */

export const useTasks = () => useField(taskStore, 'tasks');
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

export function useActiveCounts(): ActiveCounts {
  const ai = useOfTasks((tasks) => activeTaskCounts(tasks).ai);
  const submission = useOfTasks((tasks) => activeTaskCounts(tasks).submission);
  return useMemo(() => ({ ai, submission, busy: ai + submission > 0 }), [ai, submission]);
}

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

/** Path keys of the files that wait for a submission. */
export function submissionQueuedPaths(): Set<string> {
  const waiting = allTasks().filter((task) => task.type !== 'ai' && isWaiting(task));
  return new Set(waiting.flatMap((task) => [...pathKeysOf(task)]));
}

/** Path keys of the files that are being submitted. A run over a whole folder knows only the names that it told. */
export function submittingPaths(): ReadonlySet<string> {
  const { submittingPaths: known, pipelines } = taskStore.get();
  if (known.size > 0) return known;
  const events = Object.values(pipelines).flatMap(({ isRunning, events }) => (isRunning ? events : []));
  return new Set(
    events.flatMap((event) => (event.type === 'pipeline:file-progress' ? aiPathKey(event.fileName) : [])),
  );
}
