import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { ContentTypePick } from '../../../common/agencies/content-type';
import type { TaskType } from '../../../common/jobs/jobs';
import type { EnrichedFile } from '../../../common/library/records';
import { createStore, useField } from '../../lib/view/store';
import { isFinished } from '../../processing/tasks/task';
import { allTasks } from '../../processing/tasks/task-store';
import { showOperate } from '../workspace/state/work';

export type OperateTab = 'all' | TaskType;
export type OperateSubTab = 'approval' | 'history';

/** The panel's one question. */
export interface PendingConfirm {
  title: string;
  /** Makes it a notice with one button. */
  acknowledgeBody?: string;
  /** Of a submission: offers another content type for these files, and shows the notices. */
  override?: { agency: TrackedAgency; files: readonly EnrichedFile[] };
  onConfirm?: (pick?: ContentTypePick) => void;
}

interface OperateState {
  tab: OperateTab;
  /** One for the three agency tabs. */
  subTab: OperateSubTab;
  confirm: PendingConfirm | null;
  /** Files that Shutterstock's limit held back, until the user submits there again. */
  ssLimitedCount: number;
}

/** Not saved: a reload begins at the overview. */
export const operate = createStore<OperateState>({
  tab: 'all',
  subTab: 'approval',
  confirm: null,
  ssLimitedCount: 0,
});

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
