/*
 * A job of ten thousand files has as many schedule rows and hundreds of cards. Seeing to them at once would hold up
 * every request, so such work is done a portion in each turn. Whoever begins it runs the pass, which does the rest.
 */

const owed = new Map<string, () => void>();

/** `doPortion` tells whether more is left. While work of this key is owed, a further call does nothing. */
export function workInPortions(key: string, doPortion: () => boolean): void {
  if (!owed.has(key) && doPortion()) owed.set(key, () => workInPortions(key, doPortion));
}

export function isPortionOwed(): boolean {
  return owed.size > 0;
}

/** Of the work that has waited longest. */
export function doNextPortion(): void {
  const [next] = owed;
  if (!next) return;
  const [key, goOn] = next;
  owed.delete(key);
  goOn();
}
