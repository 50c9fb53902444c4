import { existsSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { getAppDataDir } from '../../lib/app-data-dir';
import { DATABASE_FILE } from './database';
import { isSealed } from './seal';

interface SettingsSnapshot {
  settings: Record<string, string>;
  /** There is a file, but what it holds could not be read: nobody may take the user's settings for absent. */
  isUnreadable: boolean;
}

/**
 * All stored settings, read before the server has its connection. Whatever is wrong (no file yet, no table
 * yet, a damaged file), the answer is an empty map and the caller works with the defaults.
 */
export function readSettingsFromDb(): Record<string, string> {
  return readSettingsSnapshot().settings;
}

export function readSettingsSnapshot(): SettingsSnapshot {
  const file = join(getAppDataDir(), DATABASE_FILE);
  if (!existsSync(file)) return { settings: {}, isUnreadable: false };
  let db: Database.Database | null = null;
  try {
    db = new Database(file, { readonly: true, fileMustExist: true });
    const rows = db.prepare<[], { key: string; value: string }>('SELECT key, value FROM settings').all();
    // Nobody has their key yet, and nothing before the server needs a credential.
    const readable = rows.filter(({ value }) => !isSealed(value));
    return {
      settings: Object.fromEntries(readable.map(({ key, value }) => [key, value])),
      isUnreadable: false,
    };
  } catch {
    return { settings: {}, isUnreadable: true };
  } finally {
    db?.close();
  }
}
