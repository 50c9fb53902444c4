import type { QueryClient } from '@tanstack/react-query';
import { useSyncExternalStore } from 'react';
import type { WritableMetadata } from '../../../common/library/writable-metadata';
import {
  announceSaved,
  announceSavedRecord,
  cancelReads,
  isFileGone,
  metadataQuery,
  saveFileMetadata,
  sendMetadataAndLeave,
} from '../../lib/files/stored-metadata';
import { afterFolderMove, onFolderMove } from '../../lib/releases/folder-moves';
import { isAiWriting } from '../ai/write-lock';
import {
  addsKeyword,
  afterStoring,
  type Draft,
  draftOn,
  editedFields,
  editOf,
  fieldsNow,
  hasEdits,
  isDirty,
  isUnsaved,
  lastEditOf,
  type Save,
  toSend,
  withoutEdits,
} from './file-draft';
import { addKeywords } from './keywords';
import { countLostTexts, forgetLostTexts, tellLostTexts } from './lost-texts';

/*
 * What was typed into the editor of one file and is not known to be stored. It belongs to the file, not to the
 * screen: it outlives a change of the selection, a save that failed and a drive that went away. What the editor
 * shows is the stored record with these edits over it, so no answer of the server can undo what was typed since.
 */

type SaveStatus = 'idle' | 'saving' | 'saved' | 'error';

const JUST_SAVED_MS = 2000;
/** A drive or a server that went away may come back. The wait doubles, up to five minutes. */
const FIRST_RETRY_MS = 15_000;
const LAST_RETRY_MS = 300_000;

const drafts = new Map<string, Draft>();
const listeners = new Set<() => void>();
/** Counts edits and saves, so that each knows what came before it. */
let clock = 0;

onFolderMove((move) => {
  for (const { values, record, ...draft } of [...drafts.values()]) {
    replace({ ...draft, values: afterFolderMove(values, move), record: afterFolderMove(record, move) });
  }
});

export interface PendingEdits {
  values: Partial<WritableMetadata>;
  typedKeyword: string;
  dirty: boolean;
  status: SaveStatus;
  /** Why the edits are not stored yet, if saving them has failed. */
  failure?: Error;
}

const NOTHING_PENDING: PendingEdits = { values: {}, typedKeyword: '', dirty: false, status: 'idle' };

export function usePendingEdits(path: string): PendingEdits {
  const draft = useSyncExternalStore(subscribe, () => drafts.get(path));
  if (!draft) return NOTHING_PENDING;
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
  if (!draft) return;
  clock += 1;
  const editedAt = Object.fromEntries(Object.keys(changes).map((field) => [field, clock]));
  const keywordsBefore = draft.values.keywords ? draft.keywordsBefore : fieldsNow(draft).keywords;
  replace({
    ...draft,
    keywordsBefore,
    values: { ...draft.values, ...changes },
    editedAt: { ...draft.editedAt, ...editedAt },
  });
}

export function typeKeyword(queryClient: QueryClient, path: string, typedKeyword: string): void {
  const draft = draftOf(queryClient, path);
  if (draft) replace({ ...draft, typedKeyword });
}

/**
 * Sends what differs from the stored record, at once, whatever is still on its way. Resolves when the newest
 * save has ended: to null, or to what it failed with.
 */
export async function saveEdits(path: string): Promise<Error | null> {
  const draft = drafts.get(path);
  if (!draft) return null;
  if (isDirty(draft)) return send(draft);
  const running = draft.saves.at(-1);
  if (running) return running.outcome;
  // Typed and taken back. Kept, it would hide what others write from now on.
  replace({ ...draft, values: {}, editedAt: {} });
  return null;
}

/** For the moment in which a file is left: what stands in its keyword entry becomes a keyword. */
export function finishEdits(path: string): Promise<Error | null> {
  const draft = drafts.get(path);
  if (draft?.typedKeyword) {
    const { queryClient, typedKeyword } = draft;
    if (addsKeyword(draft)) {
      editFile(queryClient, path, { keywords: addKeywords(fieldsNow(draft).keywords, typedKeyword) });
    }
    typeKeyword(queryClient, path, '');
  }
  return saveEdits(path);
}

/** Sends the edits of every file without touching what is being typed. */
export function saveAllEdits(): void {
  for (const { path, failure } of [...drafts.values()]) {
    if (!failure || !isAiWriting(path)) void saveEdits(path);
  }
}

/**
 * Stores everything that was typed, and waits for saves that are on their way. To be awaited before the window
 * closes and before files are moved, renamed or written by somebody else. False when something could not be
 * stored; it stays pending then.
 */
export async function flushPendingEdits(): Promise<boolean> {
  for (const path of [...drafts.keys()]) void finishEdits(path);
  // The end of one save may be the beginning of the next.
  for (let running = savesOnTheirWay(); running.length > 0; running = savesOnTheirWay()) {
    await Promise.all(running);
  }
  return ![...drafts.values()].some(isDirty);
}

function savesOnTheirWay(): Promise<Error | null>[] {
  return [...drafts.values()].flatMap(({ saves }) => saves.map(({ outcome }) => outcome));
}

/** Files with edits that the server has refused, or has not answered yet, and those that are gone. */
export function countUnsavedFiles(): number {
  return [...drafts.values()].filter(isUnsaved).length + countLostTexts();
}

export function discardPendingEdits(): void {
  forgetLostTexts();
  discardEditsOf([...drafts.keys()]);
}

export function discardEditsOf(paths: readonly string[]): void {
  for (const path of paths) {
    const draft = drafts.get(path);
    if (draft) replace({ ...withoutEdits(draft, () => true), typedKeyword: '' });
  }
}

/** When the page itself goes away there is no time to wait. */
export function sendPendingEditsAndLeave(): void {
  for (const draft of drafts.values()) {
    // A save on its way may be cut off with the page, so its values go again.
    if (draft.saves.length > 0 || isDirty(draft) || addsKeyword(draft)) {
      sendMetadataAndLeave(draft.path, lastEditOf(draft));
    }
  }
}

/** Others have written these fields since; an edit that waited for its drive must not come back over them. */
export function dropEdits(paths: readonly string[], fields: readonly string[]): void {
  for (const path of paths) {
    const draft = drafts.get(path);
    if (draft) replace(withoutEdits(draft, (field) => fields.includes(field)));
  }
}

function send(draft: Draft, edited = editedFields(draft), overtaken?: Save): Promise<Error | null> {
  const { path } = draft;
  clock += 1;
  const fields = toSend(fieldsNow(draft));
  const save: Save = { fields, edited, sentAt: clock, outcome: Promise.resolve(null) };
  save.outcome = saveFileMetadata(path, editOf(draft, fields, edited, overtaken && [overtaken])).then(
    (record) => settle(path, save, record),
    (error: unknown) => fail(path, save, error),
  );
  replace({ ...draft, saves: [...draft.saves, save] });
  return save.outcome;
}

type Saved = Awaited<ReturnType<typeof saveFileMetadata>>;

async function settle(path: string, save: Save, { movedTo, ...record }: Saved): Promise<Error | null> {
  await cancelReads(drafts.get(path)!.queryClient, [path]);

  const draft = afterSave(path, save);
  const { sentAt, edited } = save;
  // The two changed places on their way, and the file holds the older values now.
  if (sentAt < draft.storedAt) return send(draft, [...edited, ...editedFields(draft)], save);
  const { queryClient } = draft;
  const { queryKey } = metadataQuery(path);
  // Another photo may be shown under this path by now.
  const isShown = !movedTo || queryClient.getQueryData(queryKey)?.readAt === record.readAt;
  if (isShown) queryClient.setQueryData(queryKey, record);
  const isMended = sentAt > draft.failedAt;
  // Left running, it would save the middle of a word.
  if (isMended) clearTimeout(draft.retry);
  showSaved({
    ...afterStoring(draft, save, record.keywords),
    record,
    basis: record,
    storedAt: sentAt,
    ...(isMended && { failures: 0, failure: undefined }),
  });
  if (movedTo) announceSaved(queryClient, [path, movedTo]);
  else announceSavedRecord(queryClient, path, record);
  return null;
}

function fail(path: string, save: Save, error: unknown): Error | null {
  const draft = afterSave(path, save);
  // A newer save has stored these edits too.
  if (save.sentAt < draft.storedAt) {
    replace(draft);
    return null;
  }
  clearTimeout(draft.retry);
  const failure = error instanceof Error ? error : new Error(String(error));
  if (isFileGone(error)) {
    lose(draft);
    return failure;
  }
  const delay = Math.min(FIRST_RETRY_MS * 2 ** draft.failures, LAST_RETRY_MS);
  const retry = setTimeout(() => void retrySave(path), delay);
  replace({ ...draft, retry, failures: draft.failures + 1, failure, failedAt: save.sentAt });
  return failure;
}

/** Tried again, the edits would one day meet another photo at this path. */
function lose(draft: Draft): void {
  const { queryClient, path, typedKeyword } = draft;
  const keywords = addsKeyword(draft) && addKeywords(fieldsNow(draft).keywords, typedKeyword);
  tellLostTexts(path, { ...draft.values, ...(keywords && { keywords }) });
  replace({ ...withoutEdits(draft, () => true), typedKeyword: '', failures: 0, failure: undefined });
  void queryClient.invalidateQueries({ queryKey: metadataQuery(path).queryKey });
  announceSaved(queryClient, [path]);
}

/** A save waits for the AI, and then goes over what the AI has written. */
async function retrySave(path: string, hasWaited = false): Promise<void> {
  const draft = drafts.get(path);
  if (!draft) return;
  const { queryClient } = draft;
  const query = metadataQuery(path);
  const isOutdated = hasWaited || queryClient.getQueryState(query.queryKey)?.isInvalidated;
  const readAgain = () => queryClient.fetchQuery({ ...query, staleTime: 0 }).catch(() => null);
  if (!isAiWriting(path) && (!isOutdated || (await readAgain()))) return void saveEdits(path);
  const waiting = drafts.get(path);
  if (waiting) replace({ ...waiting, retry: setTimeout(() => void retrySave(path, true), FIRST_RETRY_MS) });
}

/** A draft exists as long as one of its saves is on its way. */
function afterSave(path: string, ended: Save): Draft {
  const draft = drafts.get(path)!;
  return { ...draft, saves: draft.saves.filter((save) => save !== ended) };
}

function showSaved(draft: Draft): void {
  const justSaved = {};
  replace({ ...draft, justSaved });
  setTimeout(() => {
    const current = drafts.get(draft.path);
    if (current?.justSaved === justSaved) replace({ ...current, justSaved: undefined });
  }, JUST_SAVED_MS);
}

function draftOf(queryClient: QueryClient, path: string): Draft | undefined {
  const known = drafts.get(path);
  const record = queryClient.getQueryData(metadataQuery(path).queryKey) ?? known?.record;
  return record && draftOn({ path, queryClient, record }, known);
}

function replace(draft: Draft): void {
  const { path, values, saves, justSaved } = draft;
  // What failed was taken back or dropped.
  if (Object.keys(values).length === 0) clearTimeout(draft.retry);
  if (hasEdits(draft) || saves.length > 0 || justSaved) drafts.set(path, draft);
  else drafts.delete(path);
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
