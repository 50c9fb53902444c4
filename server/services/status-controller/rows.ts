import { getDb, prepared } from '../storage/database';

/** The most rows that one transaction of a bulk write takes. */
export const CHUNK_SIZE = 5000;

/** A list as one bound JSON value, so that any length fits into one statement. */
export const IN_LIST = 'IN (SELECT value FROM json_each(?))';

/** Runs the statement for each item, all in one transaction. Gives the number of rows changed. */
export function writeRows<Item>(
  sql: string,
  items: readonly Item[],
  valuesOf: (item: Item) => object,
): number {
  if (items.length === 0) return 0;
  const statement = prepared(sql);
  return getDb().transaction(() =>
    items.reduce((sum, item) => sum + statement.run(valuesOf(item)).changes, 0),
  )();
}

/** As `writeRows`, with a transaction for each `CHUNK_SIZE` items; those before a failure stay. */
export function writeRowsInChunks<Item>(
  sql: string,
  items: readonly Item[],
  valuesOf: (item: Item) => object,
): number {
  let changed = 0;
  for (let start = 0; start < items.length; start += CHUNK_SIZE) {
    changed += writeRows(sql, items.slice(start, start + CHUNK_SIZE), valuesOf);
  }
  return changed;
}

/** A row without its empty columns. */
export function withoutEmpty<Entry extends object>(row: Entry): Entry {
  return Object.fromEntries(
    Object.entries(row).filter(([, value]) => value !== null && value !== ''),
  ) as Entry;
}
