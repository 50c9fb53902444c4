/*
 * A run holds its files by the paths they had at its start, and the user may rename or move them meanwhile. What it
 * then stored under the old path would be lost to the file, which would show as new and be sent a second time.
 */
import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { pathKey } from '../../lib/path-key';
import { listUnfinished, noteUnfinished } from './unfinished-work';

/** These notes are JSON, and each `absPath` in them follows its file. */
const FILE_NOTE_KINDS = [
  'adobe-submit',
  'shutterstock-submit',
  'getty-submit',
  'in-transit',
  'described',
] as const;

export type FileNoteKind = (typeof FILE_NOTE_KINDS)[number];

/** Files and folders, since the program started. */
const movedTo = new Map<string, string>();

export function rememberMove(oldPath: string, newPath: string): void {
  movedTo.set(pathKey(oldPath), newPath);
}

/** Where the file is that a run knows by this path. A new file at the old path is itself. */
export function placeNow(path: string): string {
  const passed = new Set<string>();
  let place = path;
  while (movedTo.size > 0 && !passed.has(place)) {
    passed.add(place);
    const next = afterMove(place);
    if (next && !existsSync(place)) place = next;
  }
  return place;
}

export function noteOfFiles(kind: FileNoteKind, id: string, note: object): void {
  noteUnfinished(kind, id, withPaths(note, placeNow));
}

/** To be called in the transaction that moves the rows. `rebase` gives nothing for what has not moved. */
export function repointFileNotes(rebase: (path: string) => string | undefined): void {
  for (const kind of FILE_NOTE_KINDS) {
    for (const { id, value } of listUnfinished(kind)) {
      const moved = withPaths(JSON.parse(value), (path) => rebase(path) ?? path);
      if (moved !== value) noteUnfinished(kind, id, moved);
    }
  }
}

function withPaths(note: object, change: (path: string) => string): string {
  return JSON.stringify(note, (name, value) => (name === 'absPath' ? change(value) : value));
}

function afterMove(path: string): string | undefined {
  const own = movedTo.get(pathKey(path));
  if (own || dirname(path) === path) return own;
  const folder = afterMove(dirname(path));
  return folder && join(folder, basename(path));
}
