import type { TaskType } from '../../../../common/jobs/jobs';
import type { RunTone } from '../../../processing/runs/run-end';
import { runOutcomeKind } from '../../../processing/tasks/task-status';
import { type TaskView, viewOf } from '../../../processing/tasks/task-views';

export type ActionStatus = 'idle' | 'running' | 'stopping' | 'done' | 'error';

export function taskStatusOf(tasks: readonly TaskView[], type: TaskType): ActionStatus {
  const { status, runCounts } = viewOf(tasks, type) ?? {};
  // A run may come to its end without a file that arrived.
  if (status === 'done' && runCounts && runOutcomeKind(runCounts) === 'failure') return 'error';
  return status === 'running' || status === 'stopping' || status === 'done' || status === 'error'
    ? status
    : 'idle';
}

export function untrackedRunStatus(running: boolean, tone?: RunTone): ActionStatus {
  if (running) return 'running';
  if (tone === 'success') return 'done';
  return tone === 'error' ? 'error' : 'idle';
}

export const isAtWork = (status: ActionStatus) => status === 'running' || status === 'stopping';
