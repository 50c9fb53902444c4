/*
 * The page shows one statement at a time, and only its figures tell when the chosen one has arrived: other text names the
 * month at once, or tells the time. Two months that paid nothing have the same figures, so a month is believed only when
 * they have been seen to change to it.
 */
import type { Page } from 'puppeteer-core';
import { pollUntil, sleep } from '../../../../lib/waits';
import type { DomElement } from '../../../browser/page-dom';

declare const document: { body: DomElement };

export const STATEMENT_LIST = '#statementPeriod';

const UPDATE_MS = 1500;
const LOOK_MS = 200;
const SLOW_UPDATE_MS = 10_000;
/** Longer than from one choice to the next, so that the last statement is seen to overtake one before it. */
const QUIET_MS = 30_000;
const LONGEST_LOAD_MS = 300_000;

export interface Month {
  value: string;
  label: string;
}

export interface Figures {
  /** NaN where there is none, as while a statement loads. */
  amount: number;
  paymentDate: string | null;
  /** The date stands right behind its label. */
  isPaid: boolean;
}
type FiguresIn = (text: string) => Figures;
type Statement = Figures & { text: string };

/** Without a payout the date is any that stands further down, where it may follow the choice at once. */
const keyOf = ({ amount, paymentDate, isPaid }: Figures) =>
  [amount, amount > 0 && paymentDate, isPaid].join();
const isSame = (one: Figures, other?: Figures) => other !== undefined && keyOf(one) === keyOf(other);

/** Each month's statement. Fails when one does not arrive. */
export async function readStatements(
  page: Page,
  months: readonly Month[],
  published: readonly Month[],
  figuresIn: FiguresIn,
): Promise<Map<Month, Figures>> {
  if (months.length === 0) return new Map();
  const view = await watchStatement(page, figuresIn);
  const statements = new Map<Month, Statement>();
  const unchanged: Month[] = [];
  let paid: [Month, Statement] | undefined;

  /** From a statement with a payout every other one is a change. */
  const leadAway = async () => {
    if (paid && !(await view.choose(paid[0], paid[1]))) throw notArrived(paid[0]);
  };
  for (const month of months) {
    if (!(view.shown().amount > 0)) await leadAway();
    const statement = await view.choose(month);
    if (!statement) {
      unchanged.push(month);
      continue;
    }
    statements.set(month, statement);
    if (statement.amount > 0) paid = [month, statement];
  }

  // A slow page can hide it from one search. One for each month would take hours.
  for (const _ of unchanged.slice(0, 3)) paid ??= await findPayout(view, published);
  for (const month of unchanged) {
    await leadAway();
    const statement = paid && paid[0] !== month ? await view.choose(month) : view.shown();
    // Without any payout all are alike, as is the only one that there is.
    const isSure = paid || !view.hasSeenPayout() || published.length === 1;
    if (!statement || !isSure) throw notArrived(month);
    statements.set(month, statement);
  }

  // Two months may both have paid nothing, but not the same sum on the same day: one came late, after the next.
  const payouts = new Set<string>();
  for (const [month, statement] of statements) {
    if (payouts.has(keyOf(statement))) throw notArrived(month);
    if (statement.amount > 0) payouts.add(keyOf(statement));
  }
  return statements;
}

function notArrived({ label }: Month): Error {
  return new Error(`The statement of ${label} did not arrive`);
}

type StatementView = Awaited<ReturnType<typeof watchStatement>>;

/** A short look at every month tells whether there is any payout at all: there are accounts without one. */
async function findPayout(
  view: StatementView,
  published: readonly Month[],
): Promise<[Month, Statement] | undefined> {
  const seemPaid = new Set<Month>();
  for (const month of published) if (await view.glance(month)) seemPaid.add(month);
  const others = published.filter((month) => !seemPaid.has(month));
  // Beside a month without a payout, the first one that is chosen shows as a change.
  for (const month of others.slice(-1)) await view.glance(month);
  await view.rest();
  if (!view.hasSeenPayout()) return undefined;
  // Who was paid long ago would wait for all the months since.
  for (const month of [...seemPaid, ...others]) {
    const statement = await view.choose(month);
    if (statement && statement.amount > 0) return [month, statement];
  }
  return undefined;
}

async function watchStatement(page: Page, figuresIn: FiguresIn) {
  /** Texts without an amount that have stood for long, so that no statement is on its way. */
  const blanks = new Set<string>();
  let hasSeenPayout = false;
  const read = async (): Promise<Statement> => {
    const text = await page.evaluate(() => document.body.textContent);
    const statement = { text, ...figuresIn(text) };
    hasSeenPayout ||= statement.amount > 0;
    return statement;
  };
  let shown = await settled(await read());
  /** A statement that was given up on may still come, and would pass for the next. */
  let isBehind = false;

  async function otherThan(known: Statement, timeoutMs: number): Promise<Statement | undefined> {
    const differs = async () => {
      const statement = await read();
      return !isSame(statement, known) && statement;
    };
    const waited = await pollUntil(differs, { everyMs: LOOK_MS, timeoutMs });
    return waited.outcome === 'done' ? waited.value : undefined;
  }

  /** Gives the statement that follows one without an amount, unless that stands. */
  async function settled(statement: Statement): Promise<Statement> {
    let [last, since] = [statement, Date.now()];
    const rests = async () => {
      if (!Number.isNaN(last.amount) || blanks.has(last.text) || Date.now() - since >= QUIET_MS) return true;
      const now = await read();
      if (!isSame(now, last)) since = Date.now();
      last = now;
      return false;
    };
    const waited = await pollUntil(rests, { everyMs: LOOK_MS, timeoutMs: LONGEST_LOAD_MS });
    if (waited.outcome !== 'done') throw new Error('The statement page did not finish loading');
    if (Number.isNaN(last.amount)) blanks.add(last.text);
    return last;
  }

  async function changes(timeoutMs = SLOW_UPDATE_MS): Promise<boolean> {
    const other = await otherThan(shown, timeoutMs);
    // Beside a statement without an amount, one that loads looks the same.
    const statement = await settled(other ?? (await read()));
    if (isSame(statement, shown)) return other !== undefined && changes(timeoutMs);
    shown = statement;
    return true;
  }

  async function rest(): Promise<void> {
    while (await changes(QUIET_MS));
    isBehind = false;
  }

  /** Whether there was a payout, which may be that of an earlier choice. */
  async function glance({ value }: Month): Promise<boolean> {
    await page.select(STATEMENT_LIST, value);
    await sleep(UPDATE_MS);
    isBehind = true;
    return (await read()).amount > 0;
  }

  return {
    shown: () => shown,
    hasSeenPayout: () => hasSeenPayout,
    glance,
    rest,
    /** Gives the statement that the page has changed to, or to `wanted`; nothing when it stays the same. */
    async choose(month: Month, wanted?: Statement): Promise<Statement | undefined> {
      const wasBehind = isBehind;
      await glance(month);
      if (!isSame(shown, wanted) && !(await changes())) return undefined;
      if (wasBehind) await rest();
      isBehind = false;
      if (wanted && !isSame(shown, wanted)) return undefined;
      return shown;
    },
  };
}
