/*
 * Tests the earnings routes against a database in memory, with every agency replaced by one mocked
 * read function. What the routes ask of the agencies shows in the calls of read, and what they
 * store shows in the history and live parts of their answers. Two cases also call the store or
 * backfillEarnings directly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type EarningsHistoryInput, monthKeyAgo } from '../../../common/reports/earnings';
import { openMemoryDatabase, storeSettings } from '../../../tests/memory-database';
import { outwaitMidnight } from '../../../tests/midnight';
import { serveRoutes } from '../../../tests/serve-routes';
import { getEarningsHistory, upsertEarningsHistory } from '../../services/reports/earnings-store';
import { closeDatabase, getDb } from '../../services/storage/database';
import { backfillEarnings } from '../../submission/checks/earnings/tasks';
import type { EarningsReading } from '../../submission/core/earnings-source';
import { earningsReportRoutes } from './earnings-report';

// The cases work out months from today's date at several points, and a change of month in between
// would make the expected periods differ from the stored ones.
await outwaitMidnight();

/**
 * Vitest moves vi.mock above the imports, so the function its factory uses has to be created up
 * there as well.
 */
const read = vi.hoisted(() => vi.fn<(id: string, months?: readonly string[]) => Promise<EarningsReading>>());
vi.mock('../../submission/agencies', () => ({
  loadAgency: async (id: string) => ({
    earnings: async () => ({
      live: () => read(id),
      // A backfill passes the months as a second argument and a live read passes none, so the
      // recorded calls tell the two apart.
      history: ({ onlyPeriods }: { onlyPeriods: string[] }) => read(id, onlyPeriods),
    }),
  }),
}));

const { ask } = serveRoutes(earningsReportRoutes);
const EARNINGS = '/api/microstock/report/earnings';
const row = (period: string, amount = 1): EarningsHistoryInput => ({
  agency: 'getty',
  period,
  amount,
  downloads: 0,
  paymentDate: null,
  status: 'paid',
  rawData: '{}',
});

beforeEach(() => {
  openMemoryDatabase();
  // The reset also drops one-time answers that an earlier case queued and did not use up.
  read.mockReset().mockResolvedValue({ success: true, rows: [] });
});
afterEach(closeDatabase);

test('months to come are neither stored nor answered, and a write that fails stores nothing', async () => {
  const [running, next] = [`${monthKeyAgo(0)}-01`, monthKeyAgo(-1)];
  // The second row for the running month replaces the first, which is why the amount expected
  // below is 2 and not 1.
  upsertEarningsHistory([row(running), row(running, 2), row(next)]);
  // The first of these rows is valid. It must not be stored either when the second one fails.
  expect(() => upsertEarningsHistory([row('2020-01'), row('2020-02', Number.NaN)])).toThrow();
  // toMatchObject compares the length of arrays too, so this single entry also proves that 2020-01
  // and the coming month are absent.
  expect(getEarningsHistory()).toMatchObject([{ period: running, amount: 2 }]);

  // Rows for the coming month are written with plain SQL, because upsertEarningsHistory has just
  // been shown to leave them out.
  const insert = getDb().prepare(
    `INSERT INTO ms_earnings_history (agency, period, amount, fetched_at)
     VALUES (?, ?, 5, datetime('now', ?))`,
  );
  // Fetched a second ago, so its month had not begun by then, and the row must be gone from the
  // answer.
  insert.run('shutter', next, '-1 second');
  // From before the clock was set back.
  insert.run('adobe', next, '+40 days');
  const history = [{ agency: 'adobe', period: next }, { period: running }];
  expect(await ask('GET', EARNINGS)).toMatchObject([200, { history, live: {} }]);
});

// The query uses the short key "shutter", while the agency is loaded as "shutterstock". Getty is
// never part of a live fetch. In the backfill rows, the name is matched in any case, blanks and
// the trailing comma vanish from the months, and Adobe is read without the months that were asked
// for.
test.each([
  ['fetch-live', [['adobe'], ['shutterstock']]],
  ['fetch-live?skip=shutter', [['adobe']]],
  ['fetch-live?skip=adobe,shutter', []],
  ['backfill?agency=Getty&periods=2026-03,%202026-04,', [['getty', ['2026-03', '2026-04']]]],
  ['backfill?agency=adobe&periods=2026-03', [['adobe', []]]],
])('%s reads %j', async (path, reads) => {
  await ask('POST', `${EARNINGS}/${path}`);
  expect(read.mock.calls).toEqual(reads);
});

test('an agency that is unknown or switched off is refused, and one that throws holds up no other', async () => {
  storeSettings({ shutter_enabled: 'false' });
  const backfill = (query = '') => ask('POST', `${EARNINGS}/backfill${query}`);
  expect(await backfill('?agency=pond5')).toMatchObject([
    400,
    { error: { message: 'Unknown agency: pond5' } },
  ]);
  expect(await backfill('?agency=shutter')).toMatchObject([409, { error: { code: 'AGENCY_DISABLED' } }]);

  // The answers are used up in order, adobe first and getty second. That works because a backfill
  // runs the agencies one after the other.
  read
    .mockRejectedValueOnce(new Error('no Chrome'))
    .mockResolvedValueOnce({ success: true, rows: [row('2020-01-01')] });
  const backfillResults = {
    adobe: { success: false, error: 'no Chrome' },
    getty: { success: true, count: 1 },
  };
  expect(await backfill()).toMatchObject([200, { backfillResults, history: [{ period: '2020-01-01' }] }]);
  // Both calls belong to the last request, so the two refused ones did not read any agency.
  expect(read).toHaveBeenCalledTimes(2);
});

test('earnings that were read are not given up for a page that shows none', async () => {
  // This leaves adobe as the only agency, so each request takes exactly one reading.
  storeSettings({ shutter_enabled: 'false', getty_enabled: 'false' });
  const snapshot = { agency: 'adobe', availableEarnings: 0, totalDownloads: 0 } as const;
  const figures = { ...snapshot, periodEarnings: 0, periodLabel: null };
  const reading = (totalEarnings: number) => ({
    success: true,
    rows: [],
    snapshot: { ...figures, totalEarnings },
  });
  const live = { adobe: { totalEarnings: 980 } };
  // A total of 0 is accepted at first, since no earlier figure would be lost. The second round
  // then stores 980.
  for (const total of [0, 980]) {
    read.mockResolvedValueOnce(reading(total));
    const fetchResults = { adobe: { success: true } };
    expect(await ask('POST', `${EARNINGS}/fetch-live`)).toMatchObject([200, { fetchResults }]);
  }
  // From here on every reading shows 0, for the live fetch and the backfill alike. Both must
  // report a failure and still answer with the stored 980.
  read.mockResolvedValue(reading(0));
  const adobe = { success: false, error: expect.stringContaining('They are kept') };
  expect(await ask('POST', `${EARNINGS}/fetch-live`)).toMatchObject([200, { live, fetchResults: { adobe } }]);
  expect(await ask('POST', `${EARNINGS}/backfill`)).toMatchObject([
    200,
    { live, backfillResults: { adobe } },
  ]);
});

test('a live fetch stores no month where none is, for it would pass for the whole history', async () => {
  storeSettings({ shutter_enabled: 'false' });
  const months = [{ ...row(monthKeyAgo(0), 5), agency: 'adobe' as const }];
  read.mockResolvedValue({ success: true, rows: months });
  expect(await ask('POST', `${EARNINGS}/fetch-live`)).toMatchObject([200, { history: [] }]);
  // Once an older month is stored, the same live reading is kept as well, and the newest month
  // comes first in the answer.
  upsertEarningsHistory([{ ...row('2020-01'), agency: 'adobe' }]);
  const history = [{ amount: 5 }, { period: '2020-01' }];
  expect(await ask('POST', `${EARNINGS}/fetch-live`)).toMatchObject([200, { history }]);
});

test('a backfill joins one of the same months, but not one of others', async () => {
  const history = vi.fn(async () => ({ success: true }));
  const start = (...onlyPeriods: string[]) => backfillEarnings('getty', { history }, { onlyPeriods });
  // All three start before any has finished. The two for 2026-03 share one call, while the one
  // without months gets its own.
  await Promise.all([start('2026-03'), start('2026-03'), start()]);
  expect(history.mock.calls).toEqual([[{ onlyPeriods: ['2026-03'] }], [{ onlyPeriods: [] }]]);
});
