/* Notes of unfinished work that name files. They are JSON, and each `absPath` in them follows its file. */
import { pathKey } from '../../lib/path-key';
import { getDb } from './database';
import { type Holder, placeNow } from './moved-files';
import { listUnfinished, noteUnfinished } from './unfinished-work';

const SUBMIT_KINDS = ['adobe-submit', 'shutterstock-submit', 'getty-submit'] as const;
const FILE_NOTE_KINDS = [...SUBMIT_KINDS, 'in-transit', 'described', 'ai-task'] as const;

type SubmitKind = (typeof SUBMIT_KINDS)[number];
type FileNoteKind = (typeof FILE_NOTE_KINDS)[number];

/** With the holder whose paths the note names, unless they are those of this moment. */
export function noteOfFiles(kind: FileNoteKind, id: string, note: object, holder?: Holder): void {
  noteUnfinished(
    kind,
    id,
    withPaths(note, (path) => placeNow(holder, path)),
  );
}

/**
 * For a submit that is about to leave. Unlike other notes these are on the disk when it returns, all or none: a
 * note lost with the power would let its file go a second time.
 */
export function noteBeforeSubmit(
  kind: SubmitKind,
  notes: readonly { id: string; note: object }[],
  holder?: Holder,
): void {
  getDb().transaction(() => {
    for (const { id, note } of notes) noteOfFiles(kind, id, note, holder);
  })();
}

/** The oldest first. */
export function listFileNotes<Note>(kind: FileNoteKind): { id: string; note: Note }[] {
  return listUnfinished(kind).map(({ id, value }) => ({ id, note: JSON.parse(value) }));
}

/** The path keys of all files that some note names. */
export function notedFiles(kind: FileNoteKind): Set<string> {
  const keys = new Set<string>();
  for (const { note } of listFileNotes<object>(kind)) {
    withPaths(note, (path) => {
      keys.add(pathKey(path));
      return path;
    });
  }
  return keys;
}

/**
 * To be called in the transaction that moves the rows. `rebase` gives nothing for what has not moved. `name` is that of
 * what has, in lower case and as JSON spells it: a note may list thousands of files, and most moves concern none of them.
 */
export function repointFileNotes(name: string, rebase: (path: string) => string | undefined): void {
  // There may be thousands of notes. SQL ignores the case of A to Z only, and two other letters become an i and a k.
  const like = `%${name.replace(/([^ -~]|[ik])+/g, '%')}%`;
  for (const kind of FILE_NOTE_KINDS) {
    for (const { id, value } of listUnfinished(kind, '', like)) {
      if (!value.toLowerCase().includes(name)) continue;
      const moved = withPaths(JSON.parse(value), (path) => rebase(path) ?? path);
      if (moved !== value) noteUnfinished(kind, id, moved);
    }
  }
}

function withPaths(note: object, change: (path: string) => string): string {
  return JSON.stringify(note, (name, value) => (name === 'absPath' ? change(value) : value));
}
