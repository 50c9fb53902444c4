import type { Database } from 'better-sqlite3';

/** Adds a column unless the table already has it, so that the step can meet a table that is ahead of it. */
export function addMissingColumn(db: Database, table: string, column: string, declaration: string): void {
  const present = db.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column);
  if (!present) db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${declaration}`);
}
