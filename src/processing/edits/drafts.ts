import { useSyncExternalStore } from 'react';
import { afterFolderMove, onFolderMove } from '../../lib/releases/folder-moves';
import { type Draft, hasEdits, type Save } from './file-draft';

/* Where the drafts are kept, until all that they hold is stored. */

/** Under their files' paths; those that had to make room there (`setApart`) under keys of their own. */
const drafts = new Map<string, Draft>();
const listeners = new Set<() => void>();
let clock = 0;

/** Counts edits and saves, so that each knows what came before it. */
export const nextMoment = () => ++clock;

export const allDrafts = () => [...drafts.values()];
export const draftAt = (key: string) => drafts.get(key);

export function useDraft(path: string): Draft | undefined {
  return useSyncExternalStore(subscribe, () => drafts.get(path));
}

/** A draft exists as long as one of its saves is on its way, wherever it stands by then. */
export function draftWith(save: Save): Draft {
  return allDrafts().find(({ saves }) => saves.includes(save))!;
}

export function replace(draft: Draft): void {
  const { key, values, saves, justSaved } = draft;
  // What failed was taken back or dropped.
  if (Object.keys(values).length === 0) clearTimeout(draft.retry);
  if (hasEdits(draft) || saves.length > 0 || justSaved) drafts.set(key, draft);
  else drafts.delete(key);
  for (const listener of listeners) listener();
}

/** Makes room at its path for the edits of another photo. Tells where it stands now. */
export function setApart(draft: Draft): string {
  clearTimeout(draft.retry);
  drafts.delete(draft.key);
  const key = `${draft.path}?${nextMoment()}`;
  replace({ ...draft, key, justSaved: undefined });
  return key;
}

onFolderMove((move) => {
  for (const { values, record, ...draft } of allDrafts()) {
    replace({ ...draft, values: afterFolderMove(values, move), record: afterFolderMove(record, move) });
  }
});

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
