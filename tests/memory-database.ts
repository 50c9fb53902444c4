import type { Database } from 'better-sqlite3';
import { initDatabase } from '../server/services/storage/database';
import { runMigrations } from '../server/services/storage/migrate';
import { allMigrations } from '../server/services/storage/migrations';
import { setSetting } from '../server/services/storage/settings';

/** Opens an empty library of the newest version, without a file. To be closed with `closeDatabase`. */
export function openMemoryDatabase(): Database {
  const db = initDatabase({ dbPath: ':memory:' });
  runMigrations(db, allMigrations);
  return db;
}

export function storeSettings(rows: Record<string, string>): void {
  for (const [key, value] of Object.entries(rows)) setSetting(key, value);
}
