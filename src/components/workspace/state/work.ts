import type { TaskType } from '../../../../common/jobs/jobs';
import { getClientLogger } from '../../../lib/client/client-log';
import { type AddTaskOptions, addTask } from '../../../processing/tasks/starting';
import { screen } from './screen-state';

/** How the screen starts work, and turns to it. */

/** The files that are worked on come first, until the user chooses another order or the page is loaded anew. */
export function sortByProcess(): void {
  const { ownOrder, sortField, sortDirection } = screen.get();
  screen.set({
    ownOrder: ownOrder ?? { sortField, sortDirection },
    sortField: 'process',
    sortDirection: 'asc',
  });
}

export function enqueueTask(type: TaskType, folder: string, options: AddTaskOptions = {}): void {
  const line = `addTask: type=${type} folder=${folder} files=${options.files?.length ?? 0}`;
  getClientLogger('ui').debug(line, { op: 'jobs' });
  sortByProcess();
  addTask(type, folder, options);
}

/** For a layout that has no tab for the work. */
export const SHOW_WORK_EVENT = 'cvo:show-work';

export function showOperate(): void {
  screen.set({ rightTab: 'operate' });
  window.dispatchEvent(new Event(SHOW_WORK_EVENT));
}
