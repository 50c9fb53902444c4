import { isDeepStrictEqual } from 'node:util';
import type { MetadataFields } from '../../../../common/library/metadata-text';
import { isAtOrBelow, pathKey } from '../../../lib/path-key';
import { storedForm } from '../../storage/stored-paths';
import {
  forgetUnfinished,
  listUnfinished,
  noteUnfinished,
  readUnfinished,
} from '../../storage/unfinished-work';
import type { FileField, FileTexts } from './text-tags';

/** What the index has and a file has not received yet. */
export interface WriteNote {
  path: string;
  fields: FileField[];
  /** The newest of them as the user typed them, where the index has cleaned them. */
  typed?: Partial<MetadataFields>;
  /** By field, the second in which its photo was taken, if the index knew it at the last edit. */
  takenAt?: Partial<Record<FileField, string>>;
  /** Why it failed for good, of which the user has yet to hear. */
  problem?: string;
  /** The user knows that it failed. The fields wait for the file's next edit, and are not tried before. */
  isGivenUp?: boolean;
}

export const CLEANED_FIELDS = ['title', 'description', 'keywords'] as const;

export function readNote(filePath: string): WriteNote | undefined {
  const value = readUnfinished('write-back', pathKey(filePath));
  return value === undefined ? undefined : parseNote(value);
}

export function listNotes(): WriteNote[] {
  return listUnfinished('write-back').map(({ value }) => parseNote(value));
}

/** For many files: all notes are read at once. */
export function noteReader(): (filePath: string) => WriteNote | undefined {
  const notes = new Map(listUnfinished('write-back').map(({ id, value }) => [id, value]));
  return (filePath) => {
    const value = notes.size > 0 ? notes.get(pathKey(filePath)) : undefined;
    return value === undefined ? undefined : parseNote(value);
  };
}

interface Edit {
  changed: FileField[];
  typed: FileTexts;
  /** The same as the index has it. */
  saved: FileTexts;
  takenAt?: string;
}

/** Adds to the note what an edit has changed. */
export function noteEdit(
  path: string,
  { changed, typed, saved, takenAt }: Edit,
  earlier = readNote(path),
): void {
  const newest = { ...earlier?.typed };
  for (const field of CLEANED_FIELDS) {
    if (!changed.includes(field)) continue;
    delete newest[field];
    if (!isDeepStrictEqual(typed[field], saved[field])) Object.assign(newest, { [field]: typed[field] });
  }
  const fields = [...new Set([...(earlier?.fields ?? []), ...changed])];
  const times = { ...earlier?.takenAt, ...Object.fromEntries(changed.map((field) => [field, takenAt])) };
  saveNote({ path, fields, takenAt: times, ...(Object.keys(newest).length > 0 && { typed: newest }) });
}

/** Those of a file, or of all files in a folder. */
export function listNotesIn(path: string): WriteNote[] {
  const own = readNote(path);
  const below = listUnfinished('write-back', `${pathKey(path).replace(/\/$/, '')}/`);
  const notes = below.map(({ value }) => parseNote(value)).filter((note) => isAtOrBelow(note.path, path));
  return own ? [own, ...notes] : notes;
}

export function saveNote(note: WriteNote): void {
  noteUnfinished('write-back', pathKey(note.path), JSON.stringify({ ...note, path: storedForm(note.path) }));
}

export function forgetNote(filePath: string): void {
  forgetUnfinished('write-back', pathKey(filePath));
}

/** The first release noted the path alone. */
function parseNote(value: string): WriteNote {
  return value.startsWith('{')
    ? (JSON.parse(value) as WriteNote)
    : { path: value, fields: ['title', 'description', 'keywords'] };
}
