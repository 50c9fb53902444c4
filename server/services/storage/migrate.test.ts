/*
 * Drives `runMigrations` against real SQLite databases, in memory or, where two connections must
 * share one, in a temporary folder. Small generated steps create tables, so the tables present and
 * the rows of `schema_version` show what ran and what was rolled back.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { getCurrentVersion, type Migration, runMigrations } from './migrate';

const step = (version: number, sql = `CREATE TABLE t${version} (a)`): Migration => ({
  version,
  description: `step ${version}`,
  up: (db) => {
    db.exec(sql);
  },
});

const versions = (db: Database.Database) =>
  db.prepare('SELECT version FROM schema_version ORDER BY version').pluck().all();

test('applies what is newer than the newest recorded version, in order and only once', () => {
  const db = new Database(':memory:');
  expect(runMigrations(db, [step(3), step(1), step(2)])).toEqual({ applied: [1, 2, 3], currentVersion: 3 });
  expect(runMigrations(db, [step(1), step(2), step(3)])).toEqual({ applied: [], currentVersion: 3 });
  // The gap stays open: the newest recorded version is still 3, so step 2 is not pending and only
  // 5 runs.
  db.exec('DELETE FROM schema_version WHERE version = 2');
  expect(runMigrations(db, [step(2), step(3), step(5)])).toEqual({ applied: [5], currentVersion: 5 });
});

test('leaves a database of a newer release alone', () => {
  const db = new Database(':memory:');
  // Called for its side effect: it creates `schema_version`, which the insert needs.
  getCurrentVersion(db);
  db.exec('INSERT INTO schema_version (version) VALUES (99)');
  expect(runMigrations(db, [step(1)])).toEqual({ applied: [], currentVersion: 99 });
});

test('a step that fails leaves no trace, keeps the steps before it and ends the run', () => {
  const db = new Database(':memory:');
  // The first statement succeeds and the second fails, so `half` exists until the rollback.
  const broken = step(2, 'CREATE TABLE half (a); INSERT INTO nowhere VALUES (1)');
  expect(() => runMigrations(db, [step(1), broken, step(3)])).toThrow(/nowhere/);
  expect(versions(db)).toEqual([1]);
  expect(
    db.prepare("SELECT name FROM sqlite_master WHERE name IN ('t1', 'half', 't3')").pluck().all(),
  ).toEqual(['t1']);
  expect(runMigrations(db, [step(1), step(2), step(3)]).applied).toEqual([2, 3]);
});

test('shares the steps with another program that opens the same new library', () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvalo-migrate-'));
  const [db, other] = [0, 1].map(() => new Database(join(folder, 'library.db'))) as [
    Database.Database,
    Database.Database,
  ];
  // The description is read when the first step is done, just when the other program goes on with the second.
  const first: Migration = {
    ...step(1),
    get description() {
      // Step 1 is committed by now, so this run finds only step 2 pending.
      expect(runMigrations(other, [step(1), step(2)]).applied).toEqual([2]);
      return 'step 1';
    },
  };
  // `db` had listed 2 as pending before the other connection applied it, then finds it recorded
  // inside its own transaction and skips it.
  expect(runMigrations(db, [first, step(2), step(3)])).toEqual({ applied: [1, 3], currentVersion: 3 });
  // Windows does not delete a file that is open, so both connections close first.
  for (const connection of [db, other]) connection.close();
  rmSync(folder, { recursive: true });
});
