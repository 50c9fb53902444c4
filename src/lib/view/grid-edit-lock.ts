import { createStore, useField } from './store';

/*
 * While the metadata of several files is edited, the selection must not move: the lock holds it, and every
 * screen that could leave the edit asks here first.
 */

interface EditLock {
  locked: boolean;
  /** Fields that were edited and not saved. */
  dirtyCount: number;
  /** These are on their way to the server. */
  isSaving: boolean;
}

const UNLOCKED: EditLock = { locked: false, dirtyCount: 0, isSaving: false };

const edits = createStore(UNLOCKED);
let epoch = 0;

export function useGridEditLock() {
  const locked = useField(edits, 'locked');
  const dirtyCount = useField(edits, 'dirtyCount');
  return { locked, dirtyCount, lock: lockGridEdits, unlock: unlockGridEdits, setDirtyCount, setSaving };
}

export const isGridEditLocked = (): boolean => edits.get().locked;
/** Of several files or of one: what is in view should stay there. */
export const isEditing = (): boolean =>
  isGridEditLocked() || !!document.activeElement?.closest('[data-edited-file]');
export const getGridDirtyCount = (): number => edits.get().dirtyCount;
export const isGridEditSaving = (): boolean => edits.get().isSaving;
export const onGridEditChange = edits.subscribe;

/** Tells one edit from the next: every lock raises it. */
export const getGridLockEpoch = (): number => epoch;

export function unlockGridEdits(): void {
  edits.set(UNLOCKED);
}

function lockGridEdits(): void {
  if (!isGridEditLocked()) epoch += 1;
  edits.set({ locked: true });
}

function setDirtyCount(dirtyCount: number): void {
  edits.set({ dirtyCount });
}

function setSaving(isSaving: boolean): void {
  edits.set({ isSaving });
}
