import type { QueryClient } from '@tanstack/react-query';
import { changeKeywords, keywordChange } from '../../../common/library/keyword-changes';
import type { EffectiveMetadata } from '../../../common/library/records';
import { toWritableMetadata, type WritableMetadata } from '../../../common/library/writable-metadata';
import { type FileEdit, metadataQuery } from '../../lib/files/stored-metadata';
import { addKeywords } from './keywords';

/* The edits of one file that are not known to be stored, and what follows from them. */

export type Field = keyof WritableMetadata;

export interface Save {
  fields: WritableMetadata;
  /** Which of them the server is to store. */
  edited: readonly Field[];
  sentAt: number;
  /** What it failed with, or null. */
  outcome: Promise<Error | null>;
}

export interface Draft {
  /** Under which it is kept: the path, for as long as its photo is the one that is shown there. */
  key: string;
  path: string;
  queryClient: QueryClient;
  /** The record when the file was edited; the query cache forgets files that are not shown. */
  record: EffectiveMetadata;
  /** The number of the photo that the edits are for. */
  photo: number | undefined;
  values: Partial<WritableMetadata>;
  /** The stored keywords, when the user began to edit them. */
  keywordsBefore: string[];
  editedAt: Partial<Record<Field, number>>;
  /** Stands in the keyword entry and was not added yet. */
  typedKeyword: string;
  /** Sent and not answered, in the order in which they were sent. */
  saves: readonly Save[];
  /** When the newest save that succeeded was sent. */
  storedAt: number;
  /** Everything is stored; shown for a moment. */
  justSaved?: object;
  /** Failures since the last success, and what the last of them was. */
  failures: number;
  failure?: Error;
  /** When the save that failed last was sent. */
  failedAt: number;
  retry?: ReturnType<typeof setTimeout>;
}

/** The draft with the record that is stored by now; a new one when nothing is known yet. */
export function draftOn(now: Pick<Draft, 'path' | 'queryClient' | 'record'>, known?: Draft): Draft {
  const isEdited = known && (hasEdits(known) || known.saves.length > 0);
  return {
    key: now.path,
    values: {},
    keywordsBefore: [],
    editedAt: {},
    typedKeyword: '',
    saves: [],
    storedAt: 0,
    failures: 0,
    failedAt: 0,
    ...known,
    ...now,
    photo: isEdited ? known.photo : now.record.number,
  };
}

export function hasEdits({ values, typedKeyword }: Draft): boolean {
  return Object.keys(values).length > 0 || typedKeyword !== '';
}

/** Whether the edits are for the photo of this record. Another one may have come to the path since they were typed. */
export function isOfPhoto({ photo }: Draft, record: EffectiveMetadata | undefined): boolean {
  return !record || record.number === photo;
}

function storedRecord(draft: Draft): EffectiveMetadata {
  const shown = draft.queryClient.getQueryData(metadataQuery(draft.path).queryKey);
  return shown && isOfPhoto(draft, shown) ? shown : draft.record;
}

function storedFields(draft: Draft): WritableMetadata {
  return toWritableMetadata(storedRecord(draft));
}

export function fieldsNow(draft: Draft): WritableMetadata {
  return { ...storedFields(draft), ...draft.values };
}

/**
 * Compared with what the server will hold once everything on its way has arrived. A file that has not taken its texts gets
 * them when they are typed again.
 */
export function isDirty(draft: Draft): boolean {
  const last = draft.saves.at(-1);
  const isUnsent = Object.values(draft.editedAt).some((at) => at > (last?.sentAt ?? 0));
  if (isUnsent && storedRecord(draft).isUnwritten) return true;
  const stored = last?.fields ?? storedFields(draft);
  return JSON.stringify(toSend(fieldsNow(draft))) !== JSON.stringify(toSend(stored));
}

export function isUnsaved(draft: Draft): boolean {
  return Object.keys(draft.values).length > 0 && (draft.saves.length > 0 || isDirty(draft));
}

/** With those on their way: what is sent later must hold for them too. */
export function editedFields({ values, saves }: Draft): Field[] {
  return [...new Set([...(Object.keys(values) as Field[]), ...saves.flatMap(({ edited }) => edited)])];
}

/**
 * What the server is told. The keywords go as what was done to them: to the stored ones, and to those of saves on their
 * way, of which nobody knows yet whether they arrive.
 */
export function editOf(
  draft: Draft,
  fields: WritableMetadata,
  edited: readonly Field[],
  overtaken: readonly Save[] = [],
): FileEdit {
  const { photo: number, values, keywordsBefore, saves } = draft;
  if (!edited.includes('keywords')) return { fields, edited, number };
  const sent = [...overtaken, ...saves].filter((save) => save.edited.includes('keywords'));
  const stored = values.keywords ? keywordsBefore : storedFields(draft).keywords;
  const befores = [stored, ...sent.map((save) => save.fields.keywords)];
  return { fields, edited, number, keywordChange: keywordChange(befores, fields.keywords) };
}

/** With the keyword that was not added yet. */
export function lastEditOf(draft: Draft): FileEdit {
  const fields = fieldsNow(draft);
  const keywords = addKeywords(fields.keywords, draft.typedKeyword);
  const edited = editedFields(draft);
  if (addsKeyword(draft)) edited.push('keywords');
  return editOf(draft, toSend({ ...fields, keywords }), edited);
}

/** Without what a save has stored. Keywords that were edited since go on from the stored ones. */
export function afterStoring(draft: Draft, { fields, edited, sentAt }: Save, keywords: string[]): Draft {
  const rest = withoutEdits(draft, (field) => draft.editedAt[field]! < sentAt);
  if (!rest.values.keywords || !edited.includes('keywords')) return rest;
  const since = keywordChange([fields.keywords], rest.values.keywords);
  const values = { ...rest.values, keywords: changeKeywords(keywords, since) };
  return { ...rest, values, keywordsBefore: keywords };
}

export function addsKeyword(draft: Draft): boolean {
  const { keywords } = fieldsNow(draft);
  return addKeywords(keywords, draft.typedKeyword) !== keywords;
}

export function toSend(fields: WritableMetadata): WritableMetadata {
  return { ...fields, title: fields.title.trim(), description: fields.description.trim() };
}

export function withEdits(draft: Draft, changes: Partial<WritableMetadata>, now: number): Draft {
  const editedAt = Object.fromEntries(Object.keys(changes).map((field) => [field, now]));
  return {
    ...draft,
    keywordsBefore: draft.values.keywords ? draft.keywordsBefore : fieldsNow(draft).keywords,
    values: { ...draft.values, ...changes },
    editedAt: { ...draft.editedAt, ...editedAt },
  };
}

export function withoutEdits(draft: Draft, isGone: (field: Field) => boolean): Draft {
  const values = { ...draft.values };
  const editedAt = { ...draft.editedAt };
  for (const field of Object.keys(values) as Field[]) {
    if (!isGone(field)) continue;
    delete values[field];
    delete editedAt[field];
  }
  return { ...draft, values, editedAt };
}
