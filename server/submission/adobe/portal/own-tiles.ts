/* The portal's lists cover the whole account. A chunk deletes only the ids that it has identified as its own. */
import type { CleanupTarget, DeletionGate, PageUpload, StepReporter } from './batch-result';
import { leftOnAdobeLine, planSurplusDeletion } from './leftovers';

type OwnTileLedger = ReturnType<typeof createOwnTileLedger>;

/** A name keeps the first id recorded for it, which is the keeper's. */
export function createOwnTileLedger() {
  const ids = new Map<string, string>();
  const record = (name: string, id: string) => {
    if (!ids.has(name)) ids.set(name, id);
  };
  return {
    record,
    recordTiles(tiles: readonly PageUpload[]) {
      for (const { originalName, id } of tiles) record(originalName, id);
    },
    recordIdMap(map: ReadonlyMap<string, string>) {
      for (const [name, id] of map) record(name, id);
    },
    idFor: (name: string) => ids.get(name),
  };
}

/** A name without an id, or whose id is accepted, stands in no list. */
export function buildCleanupTargets(
  names: readonly string[],
  ledger: OwnTileLedger,
  { cleanChecked, acceptedIds }: DeletionGate,
): { targets: CleanupTarget[]; unchecked: string[] } {
  const targets: CleanupTarget[] = [];
  const unchecked: string[] = [];
  for (const name of names) {
    const id = ledger.idFor(name);
    if (id === undefined || acceptedIds?.has(id)) continue;
    if (cleanChecked?.has(name)) targets.push({ name, id });
    else unchecked.push(name);
  }
  return { targets, unchecked };
}

/** `remove` gives the ids that it removed; the answer is their names. */
export async function removeOwnTiles(
  names: readonly string[],
  ledger: OwnTileLedger,
  remove: (targets: CleanupTarget[]) => Promise<string[]>,
  options: DeletionGate & { onStep?: StepReporter },
): Promise<string[]> {
  const { targets, unchecked } = buildCleanupTargets(names, ledger, options);
  if (unchecked.length > 0) options.onStep?.('cleanup', leftOnAdobeLine(unchecked));
  if (targets.length === 0) return [];
  const removed = new Set(await remove(targets));
  return targets.filter(({ id }) => removed.has(id)).map(({ name }) => name);
}

export function planSurplusTiles(
  surplus: readonly PageUpload[],
  { cleanChecked, acceptedIds }: DeletionGate,
): { deleteIds: string[]; logOnlyNames: string[] } {
  const { toDelete } = planSurplusDeletion(surplus, { acceptedIds, cleanCheckedNames: cleanChecked });
  const { logOnly } = planSurplusDeletion(surplus, { cleanCheckedNames: cleanChecked });
  return { deleteIds: toDelete.map(({ id }) => id), logOnlyNames: logOnly };
}
