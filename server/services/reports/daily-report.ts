import type { Database } from 'better-sqlite3';
import { localDay } from '../../../common/local-time';
import type {
  MicrostockReport,
  ReportAgency,
  ReportDailyRow,
  ReportMediaType,
} from '../../../common/reports/report';
import { getDb, prepared } from '../storage/database';
import { countAllCells } from './recount';

/*
 * What was submitted, approved and rejected on each day, kept in a small table so that the report need not read
 * every file's rows. Writers add to it without looking at what was counted before; a rebuild sets it right.
 */

export function todayLocalKey(): string {
  return localDay(new Date());
}

const NOTHING = { submitted: 0, approved: 0, rejected: 0 };

export function incrementSubmitted(agency: ReportAgency, mediaType: ReportMediaType, count: number): void {
  increment({ ...NOTHING, agency, day: todayLocalKey(), mediaType, submitted: count });
}

export function incrementApproved(
  agency: ReportAgency,
  mediaType: ReportMediaType,
  count: number,
  day = todayLocalKey(),
): void {
  increment({ ...NOTHING, agency, day, mediaType, approved: count });
}

export function incrementRejected(
  agency: ReportAgency,
  mediaType: ReportMediaType,
  count: number,
  day = todayLocalKey(),
): void {
  increment({ ...NOTHING, agency, day, mediaType, rejected: count });
}

/** For each rebuild under way, what has been added since it began. */
const lateAdditions = new Set<ReportDailyRow[]>();

/** At first, since the table may have been counted by other rules, or in another time zone, before this start. */
let isStale = true;

export const isReportStale = () => isStale;

/** For writers that do not count what they store or take away, or not as a rebuild would. */
export function markReportStale(): void {
  isStale = true;
}

/** Derives every cell anew. The server goes on meanwhile; the table changes at once, or not at all. */
export async function rebuildReportDaily(): Promise<void> {
  const late: ReportDailyRow[] = [];
  lateAdditions.add(late);
  // Now, for what is marked meanwhile may be missing from this count.
  isStale = false;
  try {
    const cells = await countAllCells(getDb().name);
    getDb().transaction(() => {
      prepared('DELETE FROM ms_report_daily').run();
      for (const cell of [...cells, ...late]) addToCell(cell);
    })();
  } catch (error) {
    markReportStale();
    throw error;
  } finally {
    lateAdditions.delete(late);
  }
}

export function buildMicrostockReport(): MicrostockReport {
  return buildMicrostockReportFromDb(getDb());
}

function buildMicrostockReportFromDb(db: Database): MicrostockReport {
  const daily = db
    .prepare<[], ReportDailyRow>(
      `SELECT agency, day, media_type AS mediaType, submitted, approved, rejected FROM ms_report_daily
       ORDER BY day, agency, media_type`,
    )
    .all();
  return { generatedAt: new Date().toISOString(), daily };
}

function increment(cell: ReportDailyRow): void {
  addToCell(cell);
  for (const late of lateAdditions) late.push(cell);
}

function addToCell({ agency, day, mediaType, submitted, approved, rejected }: ReportDailyRow): void {
  prepared(
    `INSERT INTO ms_report_daily (agency, day, media_type, submitted, approved, rejected) VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT (agency, day, media_type) DO UPDATE SET submitted = submitted + excluded.submitted,
       approved = approved + excluded.approved, rejected = rejected + excluded.rejected`,
  ).run(agency, day, mediaType, submitted, approved, rejected);
}
