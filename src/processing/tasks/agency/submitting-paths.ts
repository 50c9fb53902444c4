import { parseJson } from '../../../lib/client/text-lines';
import { fullPathsOf, type ProcessingTask, pathKeysOf } from '../task';
import { taskStore, tellObservers } from '../task-store';

/** The files that are being submitted. The window keeps them across a reload. */

const STORAGE_KEY = 'submittingPaths';

export function restoreSubmittingPaths(): void {
  try {
    const stored = parseJson(sessionStorage.getItem(STORAGE_KEY) ?? '')?.value;
    if (Array.isArray(stored)) taskStore.set({ submittingPaths: new Set(stored) });
  } catch {
    // Without storage they come back with the queue.
  }
}

export function markSubmitting(task: ProcessingTask): void {
  if (task.files.length === 0) return;
  tellObservers((observer) => observer.onSubmissionQueued?.(fullPathsOf(task)));
  store([...taskStore.get().submittingPaths, ...pathKeysOf(task)]);
}

export function unmarkSubmitting(task: ProcessingTask): void {
  const keys = pathKeysOf(task);
  store([...taskStore.get().submittingPaths].filter((key) => !keys.has(key)));
}

export function clearSubmittingPaths(): void {
  if (taskStore.get().submittingPaths.size > 0) store([]);
}

function store(keys: string[]): void {
  const submittingPaths = new Set(keys);
  taskStore.set({ submittingPaths });
  try {
    if (keys.length > 0) sessionStorage.setItem(STORAGE_KEY, JSON.stringify([...submittingPaths]));
    else sessionStorage.removeItem(STORAGE_KEY);
  } catch {
    // Full or forbidden: they are kept until the reload only.
  }
}
