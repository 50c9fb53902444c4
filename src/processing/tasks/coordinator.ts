import { busyBackoff } from './agency/agency-tasks';
import { reconnect, syncQueue } from './queue-sync';
import { promote } from './starting';
import { releaseStuckTasks } from './stopping';
import { isFinished } from './task';
import { allTasks, taskStore, updateTask } from './task-store';

const SYNC_MS = 3000;
const WATCHDOG_MS = 5000;

let hasReconnected = false;

/** Keeps the page's tasks going until the returned function is called. The server's runs go on either way. */
export function startCoordinator(): () => void {
  let isAlive = true;
  let isDue = false;
  let seen = allTasks();

  const settle = () => {
    isDue = false;
    if (!isAlive) return;
    for (const task of allTasks().filter((one) => one.onEnded && isFinished(one))) {
      updateTask(task.id, () => ({ onEnded: undefined }));
      task.onEnded?.(task);
    }
    promote();
  };

  // Not inside the change itself: who makes several in a row is finished first.
  const unsubscribe = taskStore.subscribe(() => {
    if (allTasks() === seen) return;
    seen = allTasks();
    if (!isDue) queueMicrotask(settle);
    isDue = true;
  });
  const timers = [setInterval(syncQueue, SYNC_MS), setInterval(() => releaseStuckTasks(), WATCHDOG_MS)];

  if (!hasReconnected) {
    hasReconnected = true;
    void reconnect();
  }
  settle();

  return () => {
    isAlive = false;
    unsubscribe();
    for (const timer of timers) clearInterval(timer);
    busyBackoff.dispose();
  };
}
