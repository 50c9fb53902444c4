import { randomInt } from 'node:crypto';
import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { getLogger } from '../../lib/logger/registry';

/**
 * A program that was killed leaves its last changes in a journal beside the database. If the user then puts a backup in
 * the database's place, that journal would be written into it and ruin it, so it is set aside.
 */
export function setStrangeJournalAside(file: string): void {
  const journal = `${file}-wal`;
  if (!statSync(journal, { throwIfNoEntry: false })?.size) return;
  // SQLite deletes the journal of a database that was moved away, as soon as there is a new one.
  if (existsSync(file) && !isReplaced(file)) return;
  const aside = `${journal}.${Date.now()}`;
  renameSync(journal, aside);
  getLogger('db').warn('The database was replaced: the journal of the former one is set aside', { aside });
}

/** Gives a new library a number of its own, before it has a journal: a kill must not part the two. */
export function markNewLibrary(db: Database.Database): void {
  const isNew = () => db.pragma('journal_mode', { simple: true }) === 'delete';
  const mark = () => isNew() && db.pragma(`application_id = ${randomInt(1, 2 ** 31)}`);
  // Another program may have begun it meanwhile.
  if (isNew()) db.transaction(mark).immediate();
}

function isReplaced(file: string): boolean {
  try {
    return !isSound(file) && isSoundAlone(file);
  } catch (error) {
    // A disk that fails tells nothing about the journal.
    if (/^(EIO|SQLITE_IOERR)/.test((error as { code?: string }).code ?? '')) return false;
    throw error;
  }
}

function isSoundAlone(file: string): boolean {
  // Always the same, so that the next start clears away what a kill leaves here.
  const folder = `${file}-check`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    const copy = join(folder, 'copy.db');
    copyFileSync(file, copy);
    return isSound(copy);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Changes nothing: whoever opens a database to write also writes its journal into it. */
function isSound(file: string): boolean {
  const id = idInFile(file);
  const db = new Database(file, { readonly: true });
  try {
    // The journal of a new library holds all of its pages, and so fits any other database.
    if (db.pragma('application_id', { simple: true }) !== id) return false;
    return db.pragma('integrity_check(1)', { simple: true }) === 'ok';
  } catch (error) {
    if (/^SQLITE_(CORRUPT|NOTADB)/.test((error as { code?: string }).code ?? '')) return false;
    throw error;
  } finally {
    db.close();
  }
}

/** The database's own, whatever the journal says. SQLite's format has it at this place. */
function idInFile(file: string): number {
  const head = Buffer.alloc(72);
  const opened = openSync(file, 'r');
  try {
    readSync(opened, head);
  } finally {
    closeSync(opened);
  }
  return head.readInt32BE(68);
}
