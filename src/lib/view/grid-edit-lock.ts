import { useSyncExternalStore } from 'react';

/*
 * While the metadata of several files is edited, the selection must not move: the lock holds it, and every
 * screen that could leave the edit asks here first.
 */

interface EditLock {
  locked: boolean;
  /** Fields that were edited and not saved. */
  dirtyCount: number;
}

const UNLOCKED: EditLock = { locked: false, dirtyCount: 0 };

let state = UNLOCKED;
let epoch = 0;
const listeners = new Set<() => void>();

export function useGridEditLock() {
  const { locked, dirtyCount } = useSyncExternalStore(subscribe, () => state);
  return { locked, dirtyCount, lock: lockGridEdits, unlock: unlockGridEdits, setDirtyCount };
}

export const isGridEditLocked = (): boolean => state.locked;
export const getGridDirtyCount = (): number => state.dirtyCount;

/** Tells one edit from the next: every lock raises it. */
export const getGridLockEpoch = (): number => epoch;

export function unlockGridEdits(): void {
  if (state.locked || state.dirtyCount !== 0) replaceState(UNLOCKED);
}

function lockGridEdits(): void {
  if (state.locked) return;
  epoch += 1;
  replaceState({ ...state, locked: true });
}

function setDirtyCount(dirtyCount: number): void {
  if (dirtyCount !== state.dirtyCount) replaceState({ ...state, dirtyCount });
}

function replaceState(next: EditLock): void {
  state = next;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
