import type { QueryClient } from '@tanstack/react-query';
import { readListingsSoon } from '../../lib/folders/listing/folder-refresh';
import { fullPathsOf, isFinished } from '../tasks/task';
import { allTasks, observeTasks, taskStore } from '../tasks/task-store';
import { aiWorkSignature } from './enqueue';

/* Tells those who show a file that the AI has taken it up, described it or let go of it. */

const BURST_MS = 300;

type Listener = (paths: string[]) => void;
const listeners = new Set<Listener>();
const changed = new Set<string>();

/** For views that hold records of their own, as search results do. */
export function onAiFilesChanged(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function announceAiFiles(paths: Iterable<string>): void {
  const isDue = changed.size > 0;
  for (const path of paths) changed.add(path);
  if (isDue || changed.size === 0) return;
  setTimeout(() => {
    const burst = [...changed];
    changed.clear();
    for (const listener of listeners) listener(burst);
  }, BURST_MS);
}

/** Announces the files of the page's AI tasks until the returned function is called. */
export function announceAiTaskFiles(): () => void {
  let signature = '';
  let known = new Map<string, string[]>();
  const unsubscribe = taskStore.subscribe(() => {
    if (signature === aiWorkSignature()) return;
    signature = aiWorkSignature();
    const active = allTasks().filter((task) => task.type === 'ai' && !isFinished(task));
    const now = new Map(active.map((task) => [task.id, known.get(task.id) ?? fullPathsOf(task)]));
    for (const [id, paths] of [...known, ...now]) if (known.has(id) !== now.has(id)) announceAiFiles(paths);
    known = now;
  });
  const unobserve = observeTasks({ onAiFileCompleted: (path) => announceAiFiles([path]) });
  return () => {
    unsubscribe();
    unobserve();
  };
}

/** Has a saved file read again at once, and its folder soon. */
export function createMetadataSavedInvalidator(queryClient: QueryClient): (path: string) => void {
  return (path) => {
    void queryClient.invalidateQueries({ queryKey: ['metadata', path] });
    void readListingsSoon(queryClient);
  };
}
