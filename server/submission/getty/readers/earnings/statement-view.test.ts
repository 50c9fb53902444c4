import type { Page } from 'puppeteer-core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { seededRandom } from '../../../../../tests/stand-ins/bad-line';
import { readStatements } from './statement-view';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const figuresIn = (text: string) => ({
  amount: Number.parseFloat(text),
  paymentDate: text.match(/day \d/)?.[0] ?? null,
  isPaid: false,
});

/** The newest month comes first, and is shown when the page opens. `loading` is shown until a statement has come. */
async function read(
  amounts: readonly number[],
  wanted: readonly number[],
  delayMs: () => number,
  { loading, unpaid = '0' }: { loading?: string; unpaid?: string } = {},
) {
  const months = amounts.map((amount, at) => ({ value: String(at), label: `month ${at}`, amount }));
  const textOf = (at: number) => (amounts[at] ? `${amounts[at]} paid on day ${at}` : unpaid);
  let shown = textOf(0);
  let chosen = '0';
  const page = {
    evaluate: async () => `${shown}, for the time from day ${chosen} on`,
    select: async (_: string, value: string) => {
      chosen = value;
      shown = loading ?? shown;
      setTimeout(() => {
        shown = textOf(Number(value));
      }, delayMs());
    },
  };
  const reading = readStatements(
    page as unknown as Page,
    wanted.map((at) => months[at]!),
    months,
    figuresIn,
  ).then(
    (statements) => wanted.map((at) => (statements.get(months[at]!)?.amount ?? -1) || 0),
    (error: Error) => error.message,
  );
  await vi.runAllTimersAsync();
  return reading;
}

test.each([
  ['two without a payout between others', [9, 0, 0, 12], [0, 1, 2, 3], 300],
  ['the one that the page opened on', [9, 0], [0], 300],
  ['the only one', [9], [0], 300],
  ['an account that was never paid', [0, 0, 0], [1, 2], 300],
  ['a payout outside the months that were asked for', [0, 0, 0, 5], [0, 1], 300],
  ['one that was slow only once', [0, 12, 5], [1], [14_000, 300]],
])('%s', async (_, amounts, wanted, delays) => {
  const left = [delays].flat();
  const delayMs = () => (left.length > 1 ? left.shift()! : left[0]!);
  expect(await read(amounts, wanted, delayMs)).toEqual(wanted.map((at) => amounts[at]));
});

test('a payout that arrives after that of the next month is not stored for both', async () => {
  const late = [14_000];
  expect(await read([5, 6, 7], [0, 1, 2], () => late.pop() ?? 300)).toContain('did not arrive');
});

test.each(['0', 'nothing paid'])(
  '"Loading…" is never taken for a statement, also beside "%s"',
  async (unpaid) => {
    for (const amounts of [
      [9, 1234.5, 30],
      [0, 9, 0, 0, 30],
      [0, 0],
    ])
      for (let seconds = 0; seconds <= 25; seconds++) {
        const page = { loading: 'Loading…', unpaid };
        const answer = await read(amounts, [...amounts.keys()], () => seconds * 1000, page);
        expect({ seconds, answer }).toEqual({ seconds, answer: amounts });
      }
  },
);

test('two years without a payout take minutes', async () => {
  const started = Date.now();
  const amounts = Array.from({ length: 24 }, () => 0);
  expect(await read(amounts, [...amounts.keys()], () => 300)).toEqual(amounts);
  expect(Date.now() - started).toBeLessThan(600_000);
});

test('slow statements are never taken for those of another month', async () => {
  const random = seededRandom(7);
  let right = 0;
  for (let round = 0; round < 300; round++) {
    const amounts = Array.from({ length: 1 + Math.floor(random() * 6) }, (_, at) =>
      random() < 0.5 ? 0 : at + 5,
    );
    const wanted = amounts.flatMap((_, at) => (random() < 0.7 ? at : []));
    const slowest = random() * 25_000;
    const answer = await read(amounts, wanted, () => slowest * (0.8 + 0.2 * random()));
    if (typeof answer === 'string') continue;
    expect({ amounts, wanted, slowest, answer }).toMatchObject({ answer: wanted.map((at) => amounts[at]) });
    right++;
  }
  expect(right).toBeGreaterThan(150);
});
