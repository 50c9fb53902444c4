import type { ScheduleKey, ScheduleTime } from '../../../common/jobs/schedule';
import type { ScheduleRow } from '../../lib/agencies/schedule-rules';
import { createStore, useField } from '../../lib/view/store';
import { idOfRow, scheduleRowKey } from './bookkeeping';

/* What fell due while the program was closed, when the user wants to be asked about it. */

const missed = createStore<{ offered: readonly ScheduleRow[] }>({ offered: [] });
/** Outlasts the popup: what the user has not decided on stays untouched until the next start. */
const held = new Map<string, ScheduleTime>();

export const useMissedRows = () => useField(missed, 'offered');

export function offerMissed(rows: readonly ScheduleRow[]): void {
  for (const row of rows) held.set(idOfRow(row), row.scheduled_at);
  missed.set({ offered: rows });
}

/** A new time is a decision, wherever it was given. */
export const isHeldForUser = (row: ScheduleRow) => held.get(idOfRow(row)) === row.scheduled_at;

export function settleMissed(keys: readonly ScheduleKey[]): void {
  for (const key of keys) held.delete(scheduleRowKey(key));
  keepOffering(isHeldForUser);
}

export const dismissMissed = () => missed.set({ offered: [] });

/** Another page may have answered for some. Snoozing them here would undo that. */
export function followMissed(rows: readonly ScheduleRow[]): void {
  if (missed.get().offered.length === 0) return;
  const waiting = rows.filter((row) => ['pending', 'snoozed'].includes(row.status) && isHeldForUser(row));
  const ids = new Set(waiting.map(idOfRow));
  keepOffering((row) => ids.has(idOfRow(row)));
}

function keepOffering(keeps: (row: ScheduleRow) => boolean): void {
  const { offered } = missed.get();
  if (!offered.every(keeps)) missed.set({ offered: offered.filter(keeps) });
}
