import type { Database } from 'better-sqlite3';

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
  const rows = db
    .prepare<[string], Row & { place: number }>(
      `SELECT asked.key AS place, ${columns} FROM json_each(?) AS asked CROSS JOIN ${joins}`,
    )
    .all(JSON.stringify(paths));
  const rowsAt = new Map<number, Row[]>();
  for (const row of rows) {
    const known = rowsAt.get(row.place);
    if (known) known.push(row);
    else rowsAt.set(row.place, [row]);
  }
  return (place) => rowsAt.get(place) ?? NO_ROWS;
}

const NO_ROWS: readonly never[] = [];
