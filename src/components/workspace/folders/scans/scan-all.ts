/* Counts the scans of all folders that run now; newly found folders wait for them with theirs. */

let running = 0;
const listeners = new Set<() => void>();

export const isScanAllRunning = (): boolean => running > 0;
export const beginScanAll = (): void => change(running + 1);
export const endScanAll = (): void => change(Math.max(0, running - 1));

/** Returns the way out. */
export function subscribeScanAll(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function change(next: number): void {
  running = next;
  for (const listener of listeners) listener();
}
