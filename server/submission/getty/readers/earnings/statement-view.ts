/*
 * The page shows one statement at a time, and only its text tells when the chosen one has arrived. Two months that
 * paid nothing have the same text, so a month is believed only when the text has been seen to change to it.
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

/** NaN where the text has none, as while a statement loads. */
type AmountOf = (text: string) => number;

/** The text of each month's statement. Fails when one does not arrive. */
export async function readStatements(
  page: Page,
  months: readonly Month[],
  published: readonly Month[],
  amountOf: AmountOf,
): Promise<Map<Month, string>> {
  const view = await watchStatement(page, amountOf);
  const texts = new Map<Month, string>();
  const unchanged: Month[] = [];
  let paid: [Month, string] | undefined;

  /** From a statement with a payout every other one is a change. */
  const leadAway = async () => {
    if (paid && !(await view.choose(paid[0], paid[1]))) throw notArrived(paid[0]);
  };
  for (const month of months) {
    if (!(amountOf(view.text()) > 0)) await leadAway();
    const text = await view.choose(month);
    if (text === undefined) unchanged.push(month);
    else texts.set(month, text);
    if (text && amountOf(text) > 0) paid = [month, text];
  }

  // A slow page can hide it from one search. One for each month would take hours.
  for (const _ of unchanged.slice(0, 3)) paid ??= await findPayout(view, published, amountOf);
  for (const month of unchanged) {
    await leadAway();
    const text = paid && paid[0] !== month ? await view.choose(month) : view.text();
    // Without any payout all are alike, as is the only one that there is.
    const isSure = paid || !view.hasSeenPayout() || published.length === 1;
    if (text === undefined || !isSure) throw notArrived(month);
    texts.set(month, text);
  }

  // Two months may both have paid nothing, but not the same sum on the same day: one came late, after the next.
  const payouts = new Set<string>();
  for (const [month, text] of texts) {
    if (payouts.has(text)) throw notArrived(month);
    if (amountOf(text) > 0) payouts.add(text);
  }
  return texts;
}

function notArrived({ label }: Month): Error {
  return new Error(`The statement of ${label} did not arrive`);
}

type StatementView = Awaited<ReturnType<typeof watchStatement>>;

/** A short look at every month tells whether there is any payout at all: there are accounts without one. */
async function findPayout(
  view: StatementView,
  published: readonly Month[],
  amountOf: AmountOf,
): Promise<[Month, string] | undefined> {
  for (const month of published) await view.glance(month);
  await view.rest();
  if (!view.hasSeenPayout()) return undefined;
  for (const month of published) {
    const text = await view.choose(month);
    if (text && amountOf(text) > 0) return [month, text];
  }
  return undefined;
}

async function watchStatement(page: Page, amountOf: AmountOf) {
  const readText = () => page.evaluate(() => document.body.textContent);
  /** Texts without an amount that have stood for long, so that no statement is on its way. */
  const blanks = new Set<string>();
  let shown = await settled(await readText());
  let hasSeenPayout = amountOf(shown) > 0;
  /** A statement that was given up on may still come, and would pass for the next. */
  let isBehind = false;

  async function otherThan(known: string, timeoutMs: number): Promise<string | undefined> {
    const differs = async () => {
      const text = await readText();
      return text !== known && { text };
    };
    const waited = await pollUntil(differs, { everyMs: LOOK_MS, timeoutMs });
    return waited.outcome === 'done' ? waited.value.text : undefined;
  }

  /** Gives the text that follows one without an amount, unless that stands. */
  async function settled(text: string): Promise<string> {
    let [last, since] = [text, Date.now()];
    const rests = async () => {
      if (!Number.isNaN(amountOf(last)) || blanks.has(last) || Date.now() - since >= QUIET_MS) return true;
      const now = await readText();
      if (now !== last) [last, since] = [now, Date.now()];
      return false;
    };
    const waited = await pollUntil(rests, { everyMs: LOOK_MS, timeoutMs: LONGEST_LOAD_MS });
    if (waited.outcome !== 'done') throw new Error('The statement page did not finish loading');
    if (Number.isNaN(amountOf(last))) blanks.add(last);
    return last;
  }

  async function changes(timeoutMs = SLOW_UPDATE_MS): Promise<boolean> {
    const other = await otherThan(shown, timeoutMs);
    if (other === undefined) return false;
    const text = await settled(other);
    if (text === shown) return changes(timeoutMs);
    shown = text;
    hasSeenPayout ||= amountOf(shown) > 0;
    return true;
  }

  async function rest(): Promise<void> {
    while (await changes(QUIET_MS));
    isBehind = false;
  }

  async function glance({ value }: Month): Promise<void> {
    await page.select(STATEMENT_LIST, value);
    await sleep(UPDATE_MS);
    isBehind = true;
  }

  return {
    text: () => shown,
    hasSeenPayout: () => hasSeenPayout,
    glance,
    rest,
    /** Gives the text that the page has changed to, or to `wanted`; nothing when it stays the same. */
    async choose(month: Month, wanted?: string): Promise<string | undefined> {
      const wasBehind = isBehind;
      await glance(month);
      if (shown !== wanted && !(await changes())) return undefined;
      if (wasBehind) await rest();
      isBehind = false;
      if (wanted !== undefined && shown !== wanted) return undefined;
      return shown;
    },
  };
}
