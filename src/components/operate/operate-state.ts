import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { TaskType } from '../../../common/jobs/jobs';
import { createStore, useField } from '../../lib/view/store';
import { isFinished } from '../../processing/tasks/task';
import { allTasks } from '../../processing/tasks/task-store';
import { showOperate } from '../workspace/state/work';

export type OperateTab = 'all' | TaskType;

/** The panel's one question. */
export interface PendingConfirm {
  title: string;
  /** Makes it a notice with one button. */
  acknowledgeBody?: string;
  onConfirm?: () => void;
}

interface OperateState {
  tab: OperateTab;
  /** One for the three agency tabs. */
  subTab: 'approval' | 'history';
  confirm: PendingConfirm | null;
}

/** Not saved: a reload begins at the overview. */
export const operate = createStore<OperateState>({ tab: 'all', subTab: 'approval', confirm: null });

export const useOperate = <Name extends keyof OperateState>(name: Name) => useField(operate, name);

export function openAgencyHistory(agency: TrackedAgency): void {
  showOperate();
  operate.set({ tab: agency, subTab: 'history' });
}

/** The overview shows all work already; from any other tab, this turns to the first that has some. */
export function focusRunningTab(): void {
  showOperate();
  const active = allTasks().find((task) => !isFinished(task));
  if (active && operate.get().tab !== 'all') operate.set({ tab: active.type });
}
