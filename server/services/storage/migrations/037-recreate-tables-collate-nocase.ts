/*
 * Rebuilds the listed tables so that their path column compares without regard to case. For each,
 * `ignoreCase` deals with a leftover copy, reads the columns and indexes from the live schema,
 * fills a new table and puts it in place of the old. Reading the live schema carries along the
 * columns that earlier steps added.
 */
import type { Database } from 'better-sqlite3';
import type { Migration } from '../migrate';

/**
 * NOCASE folds only A to Z, so `É` and `é` stay distinct.
 */
const PATH_COLUMNS: [table: string, pathColumn: string][] = [
  ['image_metadata', 'file_path'],
  ['thumbnails', 'source_path'],
  ['adobe_submissions', 'file_path'],
  ['shutter_submissions', 'file_path'],
  ['getty_submissions', 'file_path'],
  ['ms_submission_queue', 'folder'],
  ['folder_flags', 'folder_path'],
];

export const migration037: Migration = {
  version: 37,
  description: 'Recreate affected tables with COLLATE NOCASE on path columns (case-insensitive file lookups)',
  up(db) {
    for (const [table, pathColumn] of PATH_COLUMNS) ignoreCase(db, table, pathColumn);
  },
};

interface Column {
  name: string;
  type: string;
  notnull: number;
  dflt_value: string | null;
  /** Place in the primary key, from 1; 0 outside it. */
  pk: number;
}

/** SQLite cannot change the collation of a column, so the table is built anew around it. */
function ignoreCase(db: Database, table: string, pathColumn: string): void {
  const copy = `${table}_new`;
  if (createStatement(db, copy)) {
    // Left by a rebuild that was interrupted: the only copy when the table is gone, otherwise a stale one.
    if (!createStatement(db, table)) {
      db.exec(`ALTER TABLE ${copy} RENAME TO ${table}`);
      return;
    }
    db.exec(`DROP TABLE ${copy}`);
  }

  const sql = createStatement(db, table);
  // A missing table, or one that has the collation already, needs no work. `[^,)]*` keeps the
  // match inside one column definition, so NOCASE on a later column does not count.
  if (!sql || new RegExp(`\\b${pathColumn}\\W+TEXT\\b[^,)]*\\bCOLLATE\\s+NOCASE\\b`, 'i').test(sql)) return;
  const columns = db.prepare<[], Column>(`PRAGMA table_info(${table})`).all();
  if (columns.length === 0) return;
  // Dropping the table drops its indexes, so their SQL is read first and run again at the end.
  // Those that SQLite makes for a key have no SQL and come with the new table.
  const indexes = db
    .prepare<[string], { sql: string }>(
      "SELECT sql FROM sqlite_master WHERE type = 'index' AND tbl_name = ? AND sql IS NOT NULL",
    )
    .all(table);

  const names = columns.map((column) => column.name).join(', ');
  db.exec(`CREATE TABLE ${copy} (${definitions(columns, pathColumn, sql).join(', ')})`);
  db.exec(`INSERT INTO ${copy} (${names}) SELECT ${names} FROM ${table}`);
  db.exec(`DROP TABLE ${table}`);
  db.exec(`ALTER TABLE ${copy} RENAME TO ${table}`);
  for (const index of indexes) db.exec(index.sql);
}

/**
 * `table_info` does not report AUTOINCREMENT, so it is looked for in the old statement. The key of
 * `thumbnails` becomes `source_path TEXT COLLATE NOCASE PRIMARY KEY`.
 */
function definitions(columns: Column[], pathColumn: string, sql: string): string[] {
  const key = columns.filter((column) => column.pk > 0).sort((a, b) => a.pk - b.pk);
  const parts = columns.map((column) => {
    const type = column.type.toUpperCase();
    const isKey = key.length === 1 && key[0] === column;
    const autoincrement =
      isKey &&
      type === 'INTEGER' &&
      new RegExp(`\\b${column.name}\\W+INTEGER\\b[^,)]*\\bAUTOINCREMENT\\b`, 'i').test(sql);
    // The default needs its parentheses: `table_info` gives `datetime('now')` without them, and
    // SQLite takes an expression only inside them.
    return [
      column.name,
      column.type,
      column.name === pathColumn && type === 'TEXT' && 'COLLATE NOCASE',
      isKey && 'PRIMARY KEY',
      autoincrement && 'AUTOINCREMENT',
      column.notnull && 'NOT NULL',
      column.dflt_value !== null && `DEFAULT (${column.dflt_value})`,
    ]
      .filter(Boolean)
      .join(' ');
  });
  if (key.length > 1) parts.push(`PRIMARY KEY (${key.map((column) => column.name).join(', ')})`);
  return parts;
}

function createStatement(db: Database, table: string): string | undefined {
  return db
    .prepare<[string], { sql: string }>("SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ?")
    .get(table)?.sql;
}
