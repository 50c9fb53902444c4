import type { Database } from 'better-sqlite3';
import { initDatabase } from '../server/services/storage/database';
import { runMigrations } from '../server/services/storage/migrate';
import { allMigrations } from '../server/services/storage/migrations';
import { setSetting } from '../server/services/storage/settings';

/** Opens an empty library of the newest version, without a file. To be closed with `closeDatabase`. */
export function openMemoryDatabase(): Database {
  const db = initDatabase({ dbPath: ':memory:' });
  if (fillNew && !db.prepare('SELECT 1 FROM sqlite_master').get()) fillNew(db);
  runMigrations(db, allMigrations);
  fillNew ??= copierOf(db);
  return db;
}

/** The migrations take longer than many a test, so each test file runs them once. */
let fillNew: ((db: Database) => void) | undefined;

function copierOf(source: Database): (db: Database) => void {
  const entries = source
    .prepare<[], { name: string; type: string; sql: string }>(
      "SELECT name, type, sql FROM sqlite_master WHERE sql <> '' AND name NOT LIKE 'sqlite_%'",
    )
    .all();
  const rowsOf = entries
    .filter(({ type }) => type === 'table')
    .map(({ name }) => ({ name, rows: source.prepare<[], unknown[]>(`SELECT * FROM ${name}`).raw().all() }));
  return (db) => {
    const copy = db.transaction(() => {
      db.exec(entries.map(({ sql }) => sql).join(';'));
      for (const { name, rows } of rowsOf) {
        const places = rows[0]?.map(() => '?').join();
        for (const row of rows) db.prepare(`INSERT INTO ${name} VALUES (${places})`).run(row);
      }
    });
    copy();
  };
}

export function storeSettings(rows: Record<string, string>): void {
  for (const [key, value] of Object.entries(rows)) setSetting(key, value);
}
