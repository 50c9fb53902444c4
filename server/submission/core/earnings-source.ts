import type {
  AgencyTaskResult,
  EarningsHistoryInput,
  EarningsHistoryRow,
  LiveEarningsInput,
} from '../../../common/reports/earnings';

/** Signs in, reads and closes its browser. The caller holds the profile's lock, and stores what comes back. */
export interface EarningsSource {
  /** The dashboard, and the months that may have changed since `stored` (newest first) was read. */
  live?(stored: readonly EarningsHistoryRow[]): Promise<EarningsReading>;
  history(options: HistoryOptions): Promise<EarningsReading>;
}

export interface HistoryOptions {
  /** As YYYY-MM. Every month when there is none. */
  onlyPeriods?: readonly string[];
}

/** What is here has been read in full, whatever else failed. */
export interface EarningsReading extends Omit<AgencyTaskResult, 'count'> {
  snapshot?: LiveEarningsInput | null;
  rows?: EarningsHistoryInput[] | null;
}
