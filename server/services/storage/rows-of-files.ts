import type { Database, Statement } from 'better-sqlite3';

/**
 * Reads what several tables know of a whole list of files with one short statement, however long the list. `columns`
 * and `joins` go into a SELECT over `asked`, which has a `value` for each path; the answer gives a path's rows by
 * its place in the list. Comparing "file_path = asked.value" keeps the column's own collation.
 */
export function readRowsOfFiles<Row extends object>(
  db: Database,
  paths: readonly string[],
  columns: string,
  joins: string,
): (place: number) => readonly Row[] {
  // A cross join, so that the tables are searched for each path and never read through.
  const sql = `SELECT ${columns}, asked.key FROM json_each(?) AS asked CROSS JOIN ${joins}`;
  const { statement, names } = readerOf(db, sql);
  const rowsAt: Row[][] = [];
  for (const values of statement.all(JSON.stringify(paths))) {
    const row: Record<string, unknown> = {};
    for (let at = 0; at < names.length; at++) row[names[at]!] = values[at];
    const place = values[names.length] as number;
    rowsAt[place] ??= [];
    rowsAt[place].push(row as Row);
  }
  return (place) => rowsAt[place] ?? NO_ROWS;
}

const NO_ROWS: readonly never[] = [];

interface Reader {
  statement: Statement<[string], unknown[]>;
  names: string[];
}

const readers = new WeakMap<Database, Map<string, Reader>>();

/** Gives bare lists of values: the driver is slow at making objects of them. */
function readerOf(db: Database, sql: string): Reader {
  const known = readers.get(db) ?? new Map<string, Reader>();
  readers.set(db, known);
  let reader = known.get(sql);
  if (!reader) {
    const statement = db.prepare<[string], unknown[]>(sql).raw();
    const names = statement.columns().map(({ name }) => name);
    reader = { statement, names: names.slice(0, -1) };
    known.set(sql, reader);
  }
  return reader;
}
