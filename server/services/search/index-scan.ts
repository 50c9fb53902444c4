import { setImmediate as nextTurn } from 'node:timers/promises';
import { getDb } from '../storage/database';
import { allOf, type Condition } from './conditions';

/** Up to so many files in the searched folders are read at once, by way of the index of their paths. */
const SMALL_SCOPE = 10_000;
/** How long a portion of the whole table may take before other requests get their turn. */
const TURN_MS = 15;
const FIRST_PORTION = 2000;

/**
 * Reads the rows of the metadata index that meet the conditions. A search through half a million files takes
 * about as long as SQLite needs for it, but in portions, so that the server keeps answering. `scope` names the
 * folders that are searched.
 */
export async function* scanIndex<Row>(
  columns: readonly string[],
  where: Condition,
  scope?: Condition,
): AsyncGenerator<Row[]> {
  const select = `SELECT ${columns.join(', ')} FROM image_metadata`;
  const condition = scope ? allOf([scope, where]) : where;
  if (scope && isSmall(scope)) {
    yield getDb()
      .prepare<unknown[], Row>(`${select} WHERE ${condition.sql}`)
      .all(...condition.values);
    return;
  }

  const portion = getDb().prepare<unknown[], Row>(
    `${select} NOT INDEXED WHERE rowid >= ? AND rowid <= ? AND ${condition.sql}`,
  );
  const nextAfter = getDb()
    .prepare<[number], number>('SELECT rowid FROM image_metadata WHERE rowid > ? ORDER BY rowid LIMIT 1')
    .pluck();
  // Rows that are added meanwhile come after this one.
  const last = getDb().prepare<[], number>('SELECT max(rowid) FROM image_metadata').pluck().get() ?? 0;
  let size = FIRST_PORTION;
  for (let done = 0; done < last; ) {
    if (done > 0) await nextTurn();
    const started = performance.now();
    const first = nextAfter.get(done) ?? last;
    // The numbers leap with each start of the program. A portion that was quick for its few rows tells nothing then.
    if (first > done + 1) size = FIRST_PORTION;
    const end = Math.min(first + size - 1, last);
    yield portion.all(first, end, ...condition.values);
    done = end;
    // What the caller did with the rows counts as well.
    const pace = TURN_MS / (performance.now() - started);
    size = Math.ceil(size * Math.min(pace, 2));
  }
}

function isSmall(scope: Condition): boolean {
  const count = getDb()
    .prepare<unknown[], number>(
      `SELECT count(*) FROM (SELECT 1 FROM image_metadata WHERE ${scope.sql} LIMIT ${SMALL_SCOPE + 1})`,
    )
    .pluck()
    .get(...scope.values);
  return count !== undefined && count <= SMALL_SCOPE;
}
