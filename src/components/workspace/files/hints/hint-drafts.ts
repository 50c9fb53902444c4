import type { QueryClient } from '@tanstack/react-query';
import i18next from 'i18next';
import type { FolderData } from '../../../../../common/library/records';
import { describeServerError } from '../../../../lib/client/api';
import { registerPendingSettingFlush } from '../../../../lib/client/pending-writes';
import { fetchFolderData, saveFolderData, sendFolderDataAndLeave } from '../../../../lib/folders/folder-data';
import { notify } from '../../../../lib/shell/toast';

/*
 * What the user types into a folder's hints lives here until the server has stored it, and not in the form: the
 * form goes away with the next click on another folder. A record from the server never replaces typed text.
 */

type HintValues = Partial<FolderData>;
type HintKey = keyof FolderData;

export interface HintDraft {
  /** Shown in place of what is stored. */
  typed: Readonly<HintValues>;
  /** The typed fields that are not stored yet. */
  unsaved: ReadonlySet<HintKey>;
  status: 'idle' | 'saving' | 'saved' | 'failed';
}

interface FolderDraft {
  folder: string;
  queryClient: QueryClient;
  state: HintDraft;
  /** Ends when every change of this folder that was begun is over. */
  queue: Promise<unknown>;
  saveTimer?: ReturnType<typeof setTimeout>;
  markTimer?: ReturnType<typeof setTimeout>;
  /** Set while saving fails. */
  retryDelay?: number;
}

const SAVE_DELAY_MS = 800;
const SAVED_MARK_MS = 2000;
const FIRST_RETRY_MS = 5000;
const LONGEST_RETRY_MS = 60_000;

const NO_DRAFT: HintDraft = { typed: {}, unsaved: new Set(), status: 'idle' };

const drafts = new Map<string, FolderDraft>();
const listeners = new Set<() => void>();

export function hintDraftOf(folder: string): HintDraft {
  return drafts.get(folder)?.state ?? NO_DRAFT;
}

export function subscribeHintDrafts(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Takes up what was typed, and saves it once the user pauses. */
export function typeHints(queryClient: QueryClient, folder: string, values: HintValues): void {
  const draft = draftFor(queryClient, folder);
  const { typed, unsaved } = draft.state;
  setState(draft, {
    typed: { ...typed, ...values },
    unsaved: new Set([...unsaved, ...(Object.keys(values) as HintKey[])]),
  });
  saveLater(draft, SAVE_DELAY_MS);
}

/** Shows values that are on their way to the server by another road than `typeHints`. */
export function showHints(queryClient: QueryClient, folder: string, values: HintValues): void {
  const draft = draftFor(queryClient, folder);
  const { typed, unsaved } = draft.state;
  setState(draft, { typed: { ...typed, ...values }, unsaved: without(unsaved, Object.keys(values)) });
}

/** Saves at once what was typed for a folder. Ends with the attempt; what could not be saved is tried again. */
export async function saveHints(folder: string): Promise<void> {
  const draft = drafts.get(folder);
  if (!draft) return;
  clearTimeout(draft.saveTimer);
  await inOrder(draft, () => save(draft));
}

async function saveAllHints(): Promise<void> {
  await Promise.all(Array.from(drafts.keys(), saveHints));
}

/**
 * Saves, and then shows the stored text as the file has it: trimmed, on one line. Not before the user has left
 * the field, or the blank before the next word would vanish under the fingers.
 */
export async function finishHints(folder: string): Promise<void> {
  await saveHints(folder);
  const draft = drafts.get(folder);
  if (draft) setState(draft, { typed: pick(draft.state.typed, draft.state.unsaved) });
}

/** Runs another change of a folder's hints after those that were begun before it. */
export function changeHintsInOrder<Result>(
  queryClient: QueryClient,
  folder: string,
  change: () => Promise<Result>,
): Promise<Result> {
  return inOrder(draftFor(queryClient, folder), change);
}

/** The mark of a save, for a press that was to reach the files and did. It hides no text that is still to be saved. */
export function showHintsSaved(queryClient: QueryClient, folder: string): void {
  const draft = draftFor(queryClient, folder);
  if (draft.state.unsaved.size === 0) markSaved(draft);
}

export const hintsKey = (folder: string) => ['folder-data', folder];

/** Shows what the server has just stored. */
export async function keepStoredHints(
  queryClient: QueryClient,
  folder: string,
  stored: HintValues,
): Promise<void> {
  const queryKey = hintsKey(folder);
  const before = queryClient.getQueryData<FolderData>(queryKey);
  if (!before) return queryClient.invalidateQueries({ queryKey });
  // A read that began earlier would bring the old values back.
  await queryClient.cancelQueries({ queryKey });
  queryClient.setQueryData<FolderData>(queryKey, (record = before) => ({ ...record, ...stored }));
  const changed = (...keys: HintKey[]) => keys.some((key) => key in stored && stored[key] !== before[key]);
  // These two are passed on to the files of the folder.
  if (changed('category', 'category2')) void queryClient.invalidateQueries({ queryKey: ['metadata'] });
  if (changed('shoot-date', 'shoot-date-auto')) {
    void queryClient.invalidateQueries({ queryKey: ['shoot-date'] });
  }
}

async function save(draft: FolderDraft): Promise<void> {
  const { folder, queryClient, state } = draft;
  const sent = pick(state.typed, state.unsaved);
  const keys = [...state.unsaved];
  if (keys.length === 0) return;
  clearTimeout(draft.markTimer);
  setState(draft, { status: 'saving' });
  try {
    const stored = await writeHints(folder, sent);
    await keepStoredHints(queryClient, folder, stored);
    draft.retryDelay = undefined;
    const { typed, unsaved } = draft.state;
    // What was typed on meanwhile goes with the next save.
    const saved = keys.filter((key) => typed[key] === sent[key]);
    const alike = saved.filter((key) => stored[key] === sent[key]);
    setState(draft, {
      typed: pick(typed, without(Object.keys(typed), alike)),
      unsaved: without(unsaved, saved),
    });
    markSaved(draft);
  } catch (error) {
    if (draft.retryDelay === undefined) notify.error(describeServerError(error, i18next.t));
    draft.retryDelay = Math.min((draft.retryDelay ?? FIRST_RETRY_MS / 2) * 2, LONGEST_RETRY_MS);
    setState(draft, { status: 'failed' });
    saveLater(draft, draft.retryDelay);
  }
}

function markSaved(draft: FolderDraft): void {
  clearTimeout(draft.markTimer);
  setState(draft, { status: 'saved' });
  draft.markTimer = setTimeout(() => setState(draft, { status: 'idle' }), SAVED_MARK_MS);
}

/**
 * The server takes only whole records. Others change the same file, by hand or from another window, so the typed
 * fields go into what it holds now; and a text that was typed and taken back leaves no file behind.
 */
async function writeHints(folder: string, values: HintValues): Promise<FolderData> {
  const current = await fetchFolderData(folder);
  const changed = { ...current, ...values };
  const isSame = Object.keys(values).every((key) => changed[key as HintKey] === current[key as HintKey]);
  return isSame ? current : saveFolderData(folder, changed);
}

function saveLater(draft: FolderDraft, delay: number): void {
  clearTimeout(draft.saveTimer);
  draft.saveTimer = setTimeout(() => void saveHints(draft.folder), delay);
}

function inOrder<Result>(draft: FolderDraft, task: () => Promise<Result>): Promise<Result> {
  const result = draft.queue.then(task);
  draft.queue = result.catch(() => {});
  return result;
}

function draftFor(queryClient: QueryClient, folder: string): FolderDraft {
  const existing = drafts.get(folder);
  if (existing) return existing;
  if (drafts.size === 0) {
    registerPendingSettingFlush(saveAllHints);
    window.addEventListener('pagehide', sendOnLeaving);
  }
  const draft = { folder, queryClient, state: NO_DRAFT, queue: Promise.resolve() };
  drafts.set(folder, draft);
  return draft;
}

/** A page that goes away can wait for no answer. */
function sendOnLeaving(): void {
  for (const { folder, queryClient, state } of drafts.values()) {
    const stored = queryClient.getQueryData<FolderData>(hintsKey(folder));
    if (!stored || state.unsaved.size === 0) continue;
    sendFolderDataAndLeave(folder, { ...stored, ...pick(state.typed, state.unsaved) });
  }
}

function setState(draft: FolderDraft, changes: Partial<HintDraft>): void {
  draft.state = { ...draft.state, ...changes };
  for (const listener of [...listeners]) listener();
}

function without(keys: Iterable<string>, removed: readonly string[]): Set<HintKey> {
  return new Set([...keys].filter((key) => !removed.includes(key)) as HintKey[]);
}

function pick(values: HintValues, keys: ReadonlySet<HintKey>): HintValues {
  return Object.fromEntries(Object.entries(values).filter(([key]) => keys.has(key as HintKey)));
}
