import { expect, test } from 'vitest';
import { assertBackfillSane, parseAdobeInsightsTable } from './insights-table';

test.each([
  ['April 1, 2026', 'whatever', '$1,234.56', [{ period: '2026-04', amount: 1234.56 }]],
  ['', ' DECEMBER 2025 ', 'US$7', [{ period: '2025-12', amount: 7 }]],
  ['April 1, 2026', '', '-$2.64', [{ period: '2026-04', amount: -2.64 }]],
  ['', 'Apr 2026', '$7', []],
  ['April 1, 2026', '', '$0.00', []],
  ['April 1, 2026', '', 'Pending', []],
])('the row "%s", "%s", "%s"', (ariaLabel, dateText, amountText, rows) => {
  expect(parseAdobeInsightsTable([{ ariaLabel, dateText, amountText }])).toEqual(rows);
});

test('a history must add up to the lifetime total, within one per cent', () => {
  const check = (amount: number, lifetime: number) => () =>
    assertBackfillSane([{ period: '2026-04', amount }], lifetime);
  expect(check(990, 1000)).not.toThrow();
  expect(check(989.9, 1000)).toThrow('backfill sanity: sum 989.90 diverges 1.01% from lifetime 1000');
  expect(check(5, 0)).toThrow('backfill sanity: lifetime total 0 is not positive');
});
