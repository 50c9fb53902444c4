/*
 * Shows the AI buttons and the watch log above the state of the current AI task; status, stop
 * button and remaining time appear only when the task calls for them.
 */
import type { ReactElement } from 'react';
import { removeTask, skipAiBatch } from '../../processing/tasks/stopping';
import { isUnderWay } from '../../processing/tasks/task';
import type { TaskView } from '../../processing/tasks/task-views';
import { AutoWatchButton, GenerateMetadataButton, WatchLog } from '../ai/AiButtons';
import { StopAllButton } from '../common/GuardedButton';
import { AiTaskEtaLine, AiTaskPanel } from './task/AiTaskPanel';
import { TaskStatusPill } from './task/task-parts';

interface AiTabProps {
  task?: TaskView;
  onNavigateToFolder: (folder: string) => void;
}

export function AiTab({ task, onNavigateToFolder }: AiTabProps): ReactElement {
  // False without a task, so the checks below that rest on it may read the task's fields directly.
  const isWorking = task !== undefined && isUnderWay(task);
  // Boolean() is needed around the average time: React would print a bare 0 on the page, while it
  // renders nothing for false.
  return (
    <>
      <GenerateMetadataButton />
      <AutoWatchButton />
      <WatchLog />
      {task && (
        <div className="flex min-h-6 items-center justify-between">
          <TaskStatusPill status={task.status} runCounts={task.runCounts} />
          {isWorking && <StopAllButton type="ai" />}
        </div>
      )}
      {isWorking && Boolean(task.avgTimeMs) && <AiTaskEtaLine task={task} />}
      <AiTaskPanel
        task={task}
        onSkipBatch={skipAiBatch}
        onRemoveQueued={removeTask}
        onNavigateToFolder={onNavigateToFolder}
      />
    </>
  );
}
