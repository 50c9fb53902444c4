import { basename } from 'node:path';
import { forgetTransit, noteTransit, transitsTo } from './in-transit';
import { type NameKeyOf, sameNameKey } from './same-name-guard';

/** What the runs to each agency have sent and had accepted. Only names whose transfer began outlast the program. */

/** How long a name that was handed to an upload may still turn up on the portal. */
export const LATE_ARRIVAL_WINDOW_MS = 900_000;

/** How long the portal may go on listing a file that it has accepted. */
const ACCEPTED_LAG_WINDOW_MS = 120_000;

type Names = Iterable<string>;

/** Recording a name again starts its window anew. */
export function recordInFlight(agency: string, names: Names, keyOf: NameKeyOf = sameNameKey): void {
  const at = Date.now();
  for (const name of names) memoryOf(agency).inFlight.set(keyOf(name), { name, at });
}

/**
 * Before the first byte of a file and after its last: an agency takes it in also while we are down. Not before its turn
 * has come: a stop may come first, and the next run waits for what is remembered.
 */
export function recordLeaving(
  agency: string,
  absPath: string,
  keyOf: NameKeyOf = sameNameKey,
  isThrough = false,
): void {
  const name = basename(absPath);
  const at = Date.now();
  // Each time anew: a large file can be on its way for longer than its window.
  recordInFlight(agency, [name], keyOf);
  const leftAt = isThrough ? at : undefined;
  noteTransit(agency, keyOf(name), { name, absPath, leftAt, dueAt: at + LATE_ARRIVAL_WINDOW_MS });
}

/** Forgets the names whose fate a batch has settled. */
export function settle(agency: string, names: Names, keyOf: NameKeyOf = sameNameKey): void {
  for (const name of names) forget(agency, keyOf(name));
}

/** Forgets what the portal now lists. Keys are tried as they are, since keying a key may change it. */
export function markArrived(agency: string, namesOrKeys: Names, keyOf: NameKeyOf = sameNameKey): void {
  for (const value of namesOrKeys) if (!forget(agency, value)) forget(agency, keyOf(value));
}

/** Drops the names whose window is over, and tells of each this once. */
export function rememberedKeys(agency: string): { keys: Set<string>; expired: string[] } {
  const { inFlight } = memoryOf(agency);
  const now = Date.now();
  const expired: string[] = [];
  for (const [key, record] of inFlight) {
    // The clock may have been ahead.
    record.at = Math.min(record.at, now);
    if (now - record.at < LATE_ARRIVAL_WINDOW_MS) continue;
    forget(agency, key);
    memoryOf(agency).overdue.add(key);
    expired.push(record.name);
  }
  return { keys: new Set(inFlight.keys()), expired };
}

/** Of the names: those of which an earlier upload never showed up. Should it still do so, the agency has two copies. */
export function overdueAmong(agency: string, names: Names): string[] {
  const { overdue } = memoryOf(agency);
  return [...names].filter((name) => overdue.has(sameNameKey(name)));
}

export function isRemembered(agency: string, name: string, keyOf: NameKeyOf = sameNameKey): boolean {
  const record = memoryOf(agency).inFlight.get(keyOf(name));
  return record !== undefined && Date.now() - record.at < LATE_ARRIVAL_WINDOW_MS;
}

/** When a remembered name may be sent again, at the latest. A whole minute, since it is told without the seconds. */
export function rememberedUntil(
  agency: string,
  name: string,
  keyOf: NameKeyOf = sameNameKey,
): string | undefined {
  const record = memoryOf(agency).inFlight.get(keyOf(name));
  return record && new Date(Math.ceil((record.at + LATE_ARRIVAL_WINDOW_MS) / 60_000) * 60_000).toISOString();
}

export function recordAccepted(
  agency: string,
  files: readonly { name: string; id: string | number }[],
  keyOf: NameKeyOf = sameNameKey,
): void {
  const { accepted, ids } = memoryOf(agency);
  const at = Date.now();
  for (const file of files) {
    const [key, id] = [keyOf(file.name), String(file.id)];
    accepted.set(key, [...(accepted.get(key) ?? []), { id, at }]);
    ids.add(id);
  }
}

export function acceptedIds(agency: string): Set<string> {
  return new Set(memoryOf(agency).ids);
}

/** The ids accepted for a name so lately that an earlier read of the portal's list cannot be trusted. */
export function acceptedFor(agency: string, name: string, keyOf: NameKeyOf = sameNameKey): string[] {
  const now = Date.now();
  const records = memoryOf(agency).accepted.get(keyOf(name)) ?? [];
  return records.filter(({ at }) => now - at < ACCEPTED_LAG_WINDOW_MS).map(({ id }) => id);
}

interface Memory {
  inFlight: Map<string, { name: string; at: number }>;
  /** Keys that were in flight for longer than anything takes. */
  overdue: Set<string>;
  accepted: Map<string, { id: string; at: number }[]>;
  ids: Set<string>;
}

const memories = new Map<string, Memory>();

function memoryOf(agency: string): Memory {
  const memory = memories.get(agency) ?? {
    inFlight: leftInFlight(agency),
    overdue: new Set(),
    accepted: new Map(),
    ids: new Set(),
  };
  memories.set(agency, memory);
  return memory;
}

/** By the last run of the program. */
function leftInFlight(agency: string): Memory['inFlight'] {
  return new Map(
    [...transitsTo(agency)].map(([key, { name, dueAt }]) => [
      key,
      { name, at: dueAt - LATE_ARRIVAL_WINDOW_MS },
    ]),
  );
}

function forget(agency: string, key: string): boolean {
  const { inFlight, overdue } = memoryOf(agency);
  overdue.delete(key);
  const wasKnown = inFlight.delete(key);
  if (wasKnown) forgetTransit(agency, key);
  return wasKnown;
}
