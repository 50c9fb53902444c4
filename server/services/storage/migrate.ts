import type { Database } from 'better-sqlite3';
import { getLogger } from '../../lib/logger/registry';

/** One step of the schema. It touches nothing but the database, so that a failure undoes all of it. */
export interface Migration {
  version: number;
  description: string;
  /** SQL, or a function where SQL alone does not do. */
  up: string | ((db: Database) => void);
}

interface MigrationResult {
  /** The versions applied by this run, in their order. */
  applied: number[];
  currentVersion: number;
}

/** Brings the database up to the newest version, each step in a transaction with the row that records it. */
export function runMigrations(db: Database, migrations: readonly Migration[]): MigrationResult {
  let currentVersion = getCurrentVersion(db);
  const pending = migrations
    .filter((migration) => migration.version > currentVersion)
    .sort((a, b) => a.version - b.version);
  const isApplied = db.prepare('SELECT 1 FROM schema_version WHERE version = ?');
  const record = db.prepare('INSERT INTO schema_version (version) VALUES (?)');
  const applied: number[] = [];

  for (const migration of pending) {
    // Two programs may have opened one new library. The second waits here for the step of the first.
    const apply = db.transaction(() => {
      if (isApplied.get(migration.version)) return false;
      if (typeof migration.up === 'string') db.exec(migration.up);
      else migration.up(db);
      record.run(migration.version);
      return true;
    });
    const wasApplied = apply.immediate();
    currentVersion = migration.version;
    if (!wasApplied) continue;
    applied.push(migration.version);
    getLogger('db').info(`  Migration ${migration.version}: ${migration.description}`);
  }
  return { applied, currentVersion };
}

/** The newest version the database has received, 0 for a new file. */
export function getCurrentVersion(db: Database): number {
  db.exec(`
    CREATE TABLE IF NOT EXISTS schema_version (
      version INTEGER PRIMARY KEY,
      applied_at TEXT NOT NULL DEFAULT (datetime('now'))
    )
  `);
  const row = db.prepare<[], { version: number | null }>(
    'SELECT MAX(version) AS version FROM schema_version',
  );
  return row.get()?.version ?? 0;
}
