import type { Page } from 'puppeteer-core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { scrapeGettyStatementHistory } from './statements';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const PAID = 'Payment date Sunday, May 25, 2025 Payment amount';
const NO_DOLLARS = { error: 'Getty tells of a payment, but not of how many dollars' };
const inGerman = (month: string) => ({
  error: `Getty shows its statements in another language ("${month}"). Choose English there, then fetch again`,
});

test.each([
  ['Mar 2025', `${PAID} $9.00`, { data: [{ period: '2025-03-01', amount: 9 }] }],
  ['March 2025', 'Payment date: Payment amount: – Next one: Sunday, May 25, 2025', { data: [{ amount: 0 }] }],
  ['March 2025', `${PAID} €9.00 Minimum payout $100.00`, NO_DOLLARS],
  ['March 2025', 'Payment date:Sunday, May 25, 2025 You got $9.00', NO_DOLLARS],
  ['März 2025', 'Auszahlung am Sonntag, 25. Mai 2025: 9,00 $', inGerman('März 2025')],
  ['Februar 2025', 'Auszahlung am Freitag, 25. April 2025: 9,00 $', inGerman('Februar 2025')],
])('a list with "%s" and the statement "%s"', async (text, statement, result) => {
  const page = {
    url: () => 'https://accountmanagement.gettyimages.com/Reports/Statement',
    waitForSelector: async () => ({}),
    $$eval: async (_: string, read: (options: object[]) => unknown) => read([{ value: '2025-03-01', text }]),
    evaluate: async () => `${statement} It is ${Date.now()}`,
    select: async () => [],
  };
  const reading = scrapeGettyStatementHistory(page as unknown as Page);
  await vi.runAllTimersAsync();
  expect(await reading).toMatchObject(result);
});
