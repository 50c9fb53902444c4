import {
  currentMonthKey,
  type EarningsHistoryInput,
  type EarningsHistoryRow,
  type EarningsPayload,
  type LiveEarnings,
  type LiveEarningsInput,
  type LiveEarningsMap,
  monthOf,
} from '../../../common/reports/earnings';
import type { ReportAgency } from '../../../common/reports/report';
import { getDb, prepared } from '../storage/database';

const SELECT_HISTORY = `SELECT id, agency, period, amount, downloads, payment_date AS paymentDate, status,
  raw_data AS rawData, fetched_at AS fetchedAt FROM ms_earnings_history`;

export function getEarningsPayload(): EarningsPayload {
  return { history: getEarningsHistory(), live: getLiveEarnings() };
}

/** The newest period first. */
export function getEarningsHistory(agency?: ReportAgency): EarningsHistoryRow[] {
  return agency
    ? prepared<EarningsHistoryRow>(`${SELECT_HISTORY} WHERE agency = ? ORDER BY period DESC`).all(agency)
    : prepared<EarningsHistoryRow>(`${SELECT_HISTORY} ORDER BY period DESC, agency`).all();
}

/** All rows or none. Months to come are left out: Shutterstock answers them with the running month's figures. */
export function upsertEarningsHistory(rows: readonly EarningsHistoryInput[]): void {
  const thisMonth = currentMonthKey();
  const write = prepared(
    `INSERT OR REPLACE INTO ms_earnings_history (agency, period, amount, downloads, payment_date, status, raw_data)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  );
  getDb().transaction(() => {
    for (const { agency, period, amount, downloads, paymentDate, status, rawData } of rows) {
      if (monthOf(period) <= thisMonth)
        write.run(agency, period, amount, downloads, paymentDate, status, rawData);
    }
  })();
}

/** Gives how many there were. A month that was fetched later than now is real: it is the clock that was set back. */
export function deleteFutureHistory(): number {
  return prepared(
    "DELETE FROM ms_earnings_history WHERE substr(period, 1, 7) > ? AND fetched_at <= datetime('now')",
  ).run(currentMonthKey()).changes;
}

export function getLiveEarnings(): LiveEarningsMap {
  const rows = prepared<LiveEarnings>(
    `SELECT agency, total_earnings AS totalEarnings, available_earnings AS availableEarnings,
       total_downloads AS totalDownloads, period_earnings AS periodEarnings, period_label AS periodLabel,
       fetched_at AS fetchedAt FROM ms_earnings_live`,
  ).all();
  return Object.fromEntries(rows.map((row) => [row.agency, row]));
}

export function upsertLiveEarnings(agency: ReportAgency, snapshot: LiveEarningsInput): void {
  const { totalEarnings, availableEarnings, totalDownloads, periodEarnings, periodLabel } = snapshot;
  prepared(
    `INSERT OR REPLACE INTO ms_earnings_live
       (agency, total_earnings, available_earnings, total_downloads, period_earnings, period_label)
     VALUES (?, ?, ?, ?, ?, ?)`,
  ).run(agency, totalEarnings, availableEarnings, totalDownloads, periodEarnings, periodLabel);
}
