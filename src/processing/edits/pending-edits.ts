import type { QueryClient } from '@tanstack/react-query';
import type { EffectiveMetadata } from '../../../common/library/records';
import type { WritableMetadata } from '../../../common/library/writable-metadata';
import { metadataQuery, sendMetadataAndLeave } from '../../lib/files/stored-metadata';
import { isAiWriting } from '../ai/write-lock';
import { allDrafts, draftAt, nextMoment, replace, setApart, useDraft } from './drafts';
import {
  addsKeyword,
  type Draft,
  draftOn,
  fieldsNow,
  isDirty,
  isOfPhoto,
  isUnsaved,
  lastEditOf,
  withEdits,
  withoutEdits,
} from './file-draft';
import { addKeywords } from './keywords';
import { countLostTexts, forgetLostTexts } from './lost-texts';
import { saveEdits } from './saving';

export { saveEdits };

/*
 * What was typed into the editor of one file and is not known to be stored. It belongs to the file, not to the
 * screen: it outlives a change of the selection, a save that failed and a drive that went away. What the editor
 * shows is the stored record with these edits over it, so no answer of the server can undo what was typed since.
 */

type SaveStatus = 'idle' | 'saving' | 'saved' | 'error';

export interface PendingEdits {
  values: Partial<WritableMetadata>;
  typedKeyword: string;
  dirty: boolean;
  status: SaveStatus;
  /** Why the edits are not stored yet, if saving them has failed. */
  failure?: Error;
}

const NOTHING_PENDING: PendingEdits = { values: {}, typedKeyword: '', dirty: false, status: 'idle' };

/** Those for the photo of the record, which need not be the one that had the path when they were typed. */
export function usePendingEdits(path: string, record: EffectiveMetadata | undefined): PendingEdits {
  const draft = useDraft(path);
  if (!draft || !isOfPhoto(draft, record)) return NOTHING_PENDING;
  const { values, typedKeyword, saves, justSaved, failure } = draft;
  const outcome = failure ? 'error' : justSaved ? 'saved' : 'idle';
  return {
    values,
    typedKeyword,
    dirty: isDirty(draft) || addsKeyword(draft),
    status: saves.length > 0 ? 'saving' : outcome,
    failure,
  };
}

/** Edits a file whose record has been loaded; without one nothing could be saved. */
export function editFile(queryClient: QueryClient, path: string, changes: Partial<WritableMetadata>): void {
  const draft = draftOf(queryClient, path);
  if (draft) replace(withEdits(draft, changes, nextMoment()));
}

export function typeKeyword(queryClient: QueryClient, path: string, typedKeyword: string): void {
  const draft = draftOf(queryClient, path);
  if (draft) replace({ ...draft, typedKeyword });
}

function draftOf(queryClient: QueryClient, path: string): Draft | undefined {
  const known = draftAt(path);
  const shown = queryClient.getQueryData(metadataQuery(path).queryKey);
  if (known && !isOfPhoto(known, shown)) {
    // What is typed from now on is for the photo that has come there.
    void finishEdits(setApart(known));
    return draftOf(queryClient, path);
  }
  const record = shown ?? known?.record;
  return record && draftOn({ path, queryClient, record }, known);
}

/** For the moment in which a file is left: what stands in its keyword entry becomes a keyword. */
export function finishEdits(key: string): Promise<Error | null> {
  const draft = draftAt(key);
  if (draft?.typedKeyword) {
    const keywords = addKeywords(fieldsNow(draft).keywords, draft.typedKeyword);
    const finished = addsKeyword(draft) ? withEdits(draft, { keywords }, nextMoment()) : draft;
    replace({ ...finished, typedKeyword: '' });
  }
  return saveEdits(key);
}

/** Sends the edits of every file without touching what is being typed. */
export function saveAllEdits(): void {
  for (const { key, path, failure } of allDrafts()) {
    if (!failure || !isAiWriting(path)) void saveEdits(key);
  }
}

/**
 * Stores everything that was typed, and waits for saves that are on their way. To be awaited before the window
 * closes and before files are moved, renamed or written by somebody else. False when something could not be
 * stored; it stays pending then.
 */
export async function flushPendingEdits(): Promise<boolean> {
  for (const { key } of allDrafts()) void finishEdits(key);
  // The end of one save may be the beginning of the next.
  for (let running = savesOnTheirWay(); running.length > 0; running = savesOnTheirWay()) {
    await Promise.all(running);
  }
  return !allDrafts().some(isDirty);
}

function savesOnTheirWay(): Promise<Error | null>[] {
  return allDrafts().flatMap(({ saves }) => saves.map(({ outcome }) => outcome));
}

/** Files with edits that the server has refused, or has not answered yet, and those that are gone. */
export function countUnsavedFiles(): number {
  return allDrafts().filter(isUnsaved).length + countLostTexts();
}

/** They wait for their drive or the server, or for the user to copy them, and are lost with the page. */
export const hasFailedEdits = () =>
  countLostTexts() > 0 || allDrafts().some(({ failure }) => failure !== undefined);

export function discardPendingEdits(): void {
  forgetLostTexts();
  discardEditsOf(allDrafts().map(({ key }) => key));
}

export function discardEditsOf(paths: readonly string[]): void {
  for (const path of paths) {
    const draft = draftAt(path);
    if (draft) replace({ ...withoutEdits(draft, () => true), typedKeyword: '' });
  }
}

/** When the page itself goes away there is no time to wait. */
export function sendPendingEditsAndLeave(): void {
  for (const draft of allDrafts()) {
    // A save on its way may be cut off with the page, so its values go again.
    if (draft.saves.length > 0 || isDirty(draft) || addsKeyword(draft)) {
      sendMetadataAndLeave(draft.path, lastEditOf(draft));
    }
  }
}

/** Others have written these fields since; an edit that waited for its drive must not come back over them. */
export function dropEdits(paths: readonly string[], fields: readonly string[]): void {
  for (const path of paths) {
    const draft = draftAt(path);
    if (draft) replace(withoutEdits(draft, (field) => fields.includes(field)));
  }
}
