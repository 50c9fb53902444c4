import { pathKey } from '../../../lib/path-key';
import { storedForm } from '../../storage/stored-paths';
import {
  forgetUnfinished,
  listUnfinished,
  noteUnfinished,
  readUnfinished,
} from '../../storage/unfinished-work';
import type { FileField } from './text-tags';

/** What the index has and a file has not received yet. */
export interface WriteNote {
  path: string;
  fields: FileField[];
  /** The user knows that it failed. The fields wait for the file's next edit, and are not tried before. */
  isGivenUp?: boolean;
}

export function readNote(filePath: string): WriteNote | undefined {
  const value = readUnfinished('write-back', pathKey(filePath));
  return value === undefined ? undefined : parseNote(value);
}

export function listNotes(): WriteNote[] {
  return listUnfinished('write-back').map(({ value }) => parseNote(value));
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
