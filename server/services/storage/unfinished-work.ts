import { prepared, withoutWaitingForDisk } from './database';

/**
 * Notes of work that changes both files and database. The program can be killed in between, or the power fail; the
 * next start then finds the note and completes the work. Whoever leaves a note takes it away when all is done.
 */
type UnfinishedKind =
  | 'move'
  | 'write-back'
  | 'described'
  | 'left-behind'
  | 'ai-task'
  | 'in-transit'
  | 'adobe-submit'
  | 'getty-submit'
  | 'shutterstock-submit';

interface UnfinishedWork {
  id: string;
  value: string;
}

/** Fails when nothing can be stored, which is a good time to learn of it: nothing has been changed yet. */
export function noteUnfinished(kind: UnfinishedKind, id: string, value: string): void {
  write('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)', prefixOf(kind) + id, value);
}

export function forgetUnfinished(kind: UnfinishedKind, id: string): void {
  write('DELETE FROM settings WHERE key = ?', prefixOf(kind) + id);
}

export function readUnfinished(kind: UnfinishedKind, id: string): string | undefined {
  return prepared<{ value: string }>('SELECT value FROM settings WHERE key = ?').get(prefixOf(kind) + id)
    ?.value;
}

/** All, or those whose ids begin like this. `like` is a pattern of SQL for their values. */
export function listUnfinished(kind: UnfinishedKind, beginning = '', like = '%'): UnfinishedWork[] {
  const prefix = prefixOf(kind);
  const start = prefix + beginning;
  const end = start.slice(0, -1) + String.fromCharCode(start.charCodeAt(start.length - 1) + 1);
  return prepared<{ key: string; value: string }>(
    'SELECT key, value FROM settings WHERE key >= ? AND key < ? AND value LIKE ? ORDER BY rowid',
  )
    .all(start, end, like)
    .map(({ key, value }) => ({ id: key.slice(prefix.length), value }));
}

function prefixOf(kind: UnfinishedKind): string {
  return `unfinished.${kind}:`;
}

/** There is a note for each file. */
function write(sql: string, ...values: string[]): void {
  withoutWaitingForDisk(() => prepared(sql).run(...values));
}
