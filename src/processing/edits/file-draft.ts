import type { QueryClient } from '@tanstack/react-query';
import type { EffectiveMetadata } from '../../../common/library/records';
import { toWritableMetadata, type WritableMetadata } from '../../../common/library/writable-metadata';
import { metadataQuery } from '../../lib/files/stored-metadata';
import { addKeywords } from './keywords';

/* The edits of one file that are not known to be stored, and what follows from them. */

export type Field = keyof WritableMetadata;

interface Save {
  fields: WritableMetadata;
  /** Which of them the server is to store. */
  edited: readonly Field[];
  sentAt: number;
  /** What it failed with, or null. */
  outcome: Promise<Error | null>;
}

export interface Draft {
  path: string;
  queryClient: QueryClient;
  /** The record when the file was edited; the query cache forgets files that are not shown. */
  record: EffectiveMetadata;
  values: Partial<WritableMetadata>;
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

function storedFields({ queryClient, path, record }: Draft): WritableMetadata {
  return toWritableMetadata(queryClient.getQueryData(metadataQuery(path).queryKey) ?? record);
}

export function fieldsNow(draft: Draft): WritableMetadata {
  return { ...storedFields(draft), ...draft.values };
}

/** Compared with what the server will hold once everything on its way has arrived. */
export function isDirty(draft: Draft): boolean {
  const stored = draft.saves.at(-1)?.fields ?? storedFields(draft);
  return JSON.stringify(toSend(fieldsNow(draft))) !== JSON.stringify(toSend(stored));
}

/** With those on their way: what is sent later must hold for them too. */
export function editedFields({ values, saves }: Draft): Field[] {
  return [...new Set([...(Object.keys(values) as Field[]), ...saves.flatMap(({ edited }) => edited)])];
}

export function addsKeyword(draft: Draft): boolean {
  const { keywords } = fieldsNow(draft);
  return addKeywords(keywords, draft.typedKeyword) !== keywords;
}

export function toSend(fields: WritableMetadata): WritableMetadata {
  return { ...fields, title: fields.title.trim(), description: fields.description.trim() };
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
