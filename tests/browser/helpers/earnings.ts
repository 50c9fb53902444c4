/* What the tests of earnings at the stand-ins share. */
import { afterEach, beforeEach, vi } from 'vitest';
import type { BackfillAnswer, LiveFetchAnswer } from '../../../common/reports/earnings';
import type { ReportAgency } from '../../../common/reports/report';
import { earningsReportRoutes } from '../../../server/routes/reports/earnings-report';
import { getEarningsHistory, upsertEarningsHistory } from '../../../server/services/reports/earnings-store';
import { closeDatabase } from '../../../server/services/storage/database';
import { openMemoryDatabase } from '../../memory-database';
import { outwaitMidnight } from '../../midnight';
import { serveRoutes } from '../../serve-routes';

// By the clock of Shutterstock, whose running month is then the one of these tests.
vi.stubEnv('TZ', 'America/New_York');
await outwaitMidnight(3);

let ask: ReturnType<typeof serveRoutes>['ask'];

/** With a library of its own for each test. */
export function serveEarnings(): void {
  ({ ask } = serveRoutes(earningsReportRoutes));
  beforeEach(() => void openMemoryDatabase());
  afterEach(() => {
    vi.restoreAllMocks();
    closeDatabase();
  });
}

const post = async (path: string) => (await ask('POST', `/api/microstock/report/earnings/${path}`))[1];
export const backfill = async (query: string) =>
  ((await post(`backfill?agency=${query}`)) as BackfillAnswer).backfillResults;
export const fetchLive = async () => ((await post('fetch-live')) as LiveFetchAnswer).fetchResults;
export const stored = (agency: ReportAgency) =>
  getEarningsHistory(agency).map(({ period, amount }) => [period, amount]);

/** For waits that are in vain: until `mockRestore` all that would last one of these times last `ms`. */
export function shortenWaits(ms: number, ...times: number[]) {
  const { setTimeout } = globalThis;
  const shortened = (act: () => void, time?: number, ...values: []) =>
    setTimeout(act, time !== undefined && times.includes(time) ? ms : time, ...values);
  return vi.spyOn(globalThis, 'setTimeout').mockImplementation(shortened as typeof setTimeout);
}

/** What a fetch on the third of that month left behind. */
export function storeEarlyFigure(agency: ReportAgency, period: string, amount: number): void {
  upsertEarningsHistory([
    { agency, period, amount, downloads: 1, paymentDate: null, status: 'paid', rawData: '{}' },
  ]);
}
