import {
  announceSaved,
  announceSavedRecord,
  cancelReads,
  isFileGone,
  metadataQuery,
  saveFileMetadata,
} from '../../lib/files/stored-metadata';
import { isAiWriting } from '../ai/write-lock';
import { draftAt, draftWith, nextMoment, replace } from './drafts';
import {
  addsKeyword,
  afterStoring,
  type Draft,
  editedFields,
  editOf,
  fieldsNow,
  isDirty,
  type Save,
  toSend,
  withoutEdits,
} from './file-draft';
import { addKeywords } from './keywords';
import { tellLostTexts } from './lost-texts';

/* How a draft gets to the server, and what becomes of it when that fails. */

const JUST_SAVED_MS = 2000;
/** A drive or a server that went away may come back. The wait doubles, up to five minutes. */
const FIRST_RETRY_MS = 15_000;
const LAST_RETRY_MS = 300_000;

/**
 * Sends what differs from the stored record, at once, whatever is still on its way. Resolves when the newest
 * save has ended: to null, or to what it failed with.
 */
export async function saveEdits(key: string): Promise<Error | null> {
  const draft = draftAt(key);
  if (!draft) return null;
  if (isDirty(draft)) return send(draft);
  const running = draft.saves.at(-1);
  if (running) return running.outcome;
  // Typed and taken back. Kept, it would hide what others write from now on.
  replace({ ...draft, values: {}, editedAt: {} });
  return null;
}

function send(draft: Draft, edited = editedFields(draft), overtaken?: Save): Promise<Error | null> {
  const fields = toSend(fieldsNow(draft));
  const save: Save = { fields, edited, sentAt: nextMoment(), outcome: Promise.resolve(null) };
  const edit = editOf(draft, fields, edited, overtaken && [overtaken]);
  save.outcome = saveFileMetadata(draft.path, edit).then(
    (record) => settle(save, record),
    (error: unknown) => fail(save, error),
  );
  replace({ ...draft, saves: [...draft.saves, save] });
  return save.outcome;
}

type Saved = Awaited<ReturnType<typeof saveFileMetadata>>;

async function settle(save: Save, { movedTo, ...record }: Saved): Promise<Error | null> {
  const { path, queryClient } = draftWith(save);
  await cancelReads(queryClient, [path]);

  const draft = afterSave(save);
  const { sentAt, edited } = save;
  // The two changed places on their way, and the file holds the older values now.
  if (sentAt < draft.storedAt) return send(draft, [...edited, ...editedFields(draft)], save);
  const { queryKey } = metadataQuery(path);
  // Another photo may be shown under this path by now.
  const isShown = !movedTo || queryClient.getQueryData(queryKey)?.number === record.number;
  // Others have saved too, before this save or after it, and the read that was to show it has been cancelled.
  const isOutdated = movedTo || queryClient.getQueryState(queryKey)?.isInvalidated;
  if (isShown) queryClient.setQueryData(queryKey, record);
  if (isOutdated) void queryClient.invalidateQueries({ queryKey });
  const isMended = sentAt > draft.failedAt;
  // Left running, it would save the middle of a word.
  if (isMended) clearTimeout(draft.retry);
  showSaved({
    ...afterStoring(draft, save, record.keywords),
    record,
    storedAt: sentAt,
    ...(isMended && { failures: 0, failure: undefined }),
  });
  if (movedTo) announceSaved(queryClient, [path, movedTo]);
  else announceSavedRecord(queryClient, path, record);
  return null;
}

function fail(save: Save, error: unknown): Error | null {
  const draft = afterSave(save);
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
  const retry = setTimeout(() => void retrySave(draft.key), delay);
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
async function retrySave(key: string, hasWaited = false): Promise<void> {
  const draft = draftAt(key);
  if (!draft) return;
  const { path, queryClient } = draft;
  if (isAiWriting(path)) {
    replace({ ...draft, retry: setTimeout(() => void retrySave(key, true), FIRST_RETRY_MS) });
    return;
  }
  const query = metadataQuery(path);
  if (hasWaited || queryClient.getQueryState(query.queryKey)?.isInvalidated) {
    // Where nothing can be read, the photo may have left, and only a save finds out where it is.
    await queryClient.fetchQuery({ ...query, staleTime: 0 }).catch(() => {});
  }
  void saveEdits(key);
}

function afterSave(ended: Save): Draft {
  const draft = draftWith(ended);
  return { ...draft, saves: draft.saves.filter((save) => save !== ended) };
}

function showSaved(draft: Draft): void {
  const justSaved = {};
  replace({ ...draft, justSaved });
  setTimeout(() => {
    const current = draftAt(draft.key);
    if (current?.justSaved === justSaved) replace({ ...current, justSaved: undefined });
  }, JUST_SAVED_MS);
}
