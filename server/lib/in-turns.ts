import { setImmediate as nextTurn } from 'node:timers/promises';

/** Hands out a long list in portions, between which other requests get their turn. */
export async function* inTurns<Item>(items: readonly Item[], size = 500): AsyncGenerator<Item[]> {
  for (let start = 0; start < items.length; start += size) {
    if (start > 0) await nextTurn();
    yield items.slice(start, start + size);
  }
}
