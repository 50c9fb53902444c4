import { setImmediate as nextTurn } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { AGENCY_KEYS } from '../../../common/agencies/agencies';
import type { ReportAgency, ReportDailyRow } from '../../../common/reports/report';
import {
  SQL_COUNTS_AS_SUBMITTED,
  sqlLocalDayExpr,
  sqlReportMediaTypeExpr,
  sqlVerdictCells,
} from './report-rules';

const ROWS_PER_TURN = 1000;

type PartOfCell = Pick<ReportDailyRow, 'day' | 'mediaType'> & Partial<ReportDailyRow>;

/**
 * Counts the report's cells from the agencies' tables, in turns. It reads through a connection of its own, which
 * sees the database as it is at this call: what runs write meanwhile is neither counted nor half counted.
 */
export async function countAllCells(databaseFile: string): Promise<ReportDailyRow[]> {
  const snapshot = new Database(databaseFile, { readonly: true, fileMustExist: true });
  try {
    // The first read after this fixes what is seen, and it comes before the first turn is given away.
    snapshot.exec('BEGIN');
    const cells = new Map<string, ReportDailyRow>();
    for (const agency of AGENCY_KEYS) {
      const counts = [
        countInTurns(snapshot, `${agency}_submissions`, sqlSubmittedCells(agency)),
        countInTurns(
          snapshot,
          `${agency}_approval`,
          sqlVerdictCells(agency, 'verdict.rowid BETWEEN ? AND ?'),
        ),
      ];
      for (const count of counts) {
        for await (const parts of count) for (const part of parts) addPart(cells, agency, part);
      }
    }
    return [...cells.values()];
  } finally {
    snapshot.close();
  }
}

/**
 * A file without the agency's id was only marked by hand. Grouped by time, which the files of a batch share, since
 * finding a local day is the slowest step.
 */
function sqlSubmittedCells(agency: ReportAgency): string {
  return `
    SELECT ${sqlLocalDayExpr('submitted_at')} AS day, ${sqlReportMediaTypeExpr('file_path')} AS mediaType,
      count(*) AS submitted
    FROM ${agency}_submissions
    WHERE rowid BETWEEN ? AND ? AND ${SQL_COUNTS_AS_SUBMITTED} AND file_id <> ''
    GROUP BY submitted_at, mediaType HAVING day IS NOT NULL`;
}

/** `sql` counts the rows of `table` between two row ids. */
async function* countInTurns(
  db: Database.Database,
  table: string,
  sql: string,
): AsyncGenerator<PartOfCell[]> {
  const count = db.prepare<[number, number], PartOfCell>(sql);
  const rowAfter = db
    .prepare<[number], number | null>(`SELECT min(rowid) FROM ${table} WHERE rowid > ?`)
    .pluck();
  for (let first = rowAfter.get(0); first; first = rowAfter.get(first + ROWS_PER_TURN - 1)) {
    yield count.all(first, first + ROWS_PER_TURN - 1);
    await nextTurn();
  }
}

function addPart(cells: Map<string, ReportDailyRow>, agency: ReportAgency, part: PartOfCell): void {
  const { day, mediaType } = part;
  const key = `${agency} ${day} ${mediaType}`;
  const cell = cells.get(key) ?? { agency, day, mediaType, submitted: 0, approved: 0, rejected: 0 };
  cell.submitted += part.submitted ?? 0;
  cell.approved += part.approved ?? 0;
  cell.rejected += part.rejected ?? 0;
  cells.set(key, cell);
}
