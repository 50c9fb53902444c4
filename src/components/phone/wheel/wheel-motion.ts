/* How the wheel answers to travel, scrolling and keys. */

const WHEEL_SLOT_HEIGHT = 70;
export const WHEEL_TAP_SLOP = 8;
const WHEEL_EDGE_RESISTANCE = 0.35;
const WHEEL_SCROLL_MIN_DELTA = 4;
const WHEEL_SCROLL_LOCK_MS = 160;

export const clampIndex = (index: number, count: number) => Math.max(0, Math.min(index, count - 1));

/** A drag upwards, whose `dy` is negative, moves forward. Exactly half a slot snaps back. */
export function snapWheelIndex(index: number, dy: number, count: number): number {
  const slots = Math.ceil(Math.abs(dy) / WHEEL_SLOT_HEIGHT - 0.5);
  return clampIndex(index - Math.sign(dy) * slots, count);
}

/** How far the column is shifted up. Past either end it follows the finger only in part. */
export function wheelOffset(index: number, dy: number, count: number): number {
  const position = index * WHEEL_SLOT_HEIGHT - dy;
  const within = Math.max(0, Math.min(position, (count - 1) * WHEEL_SLOT_HEIGHT));
  return within + (position - within) * WHEEL_EDGE_RESISTANCE;
}

/** One burst of scrolling moves one slot. */
export function wheelScrollStep(
  deltaY: number,
  now: number,
  lockedUntil: number,
): { step: number; lockedUntil: number } {
  if (Math.abs(deltaY) < WHEEL_SCROLL_MIN_DELTA) return { step: 0, lockedUntil };
  return { step: now < lockedUntil ? 0 : Math.sign(deltaY), lockedUntil: now + WHEEL_SCROLL_LOCK_MS };
}

/** The index to move to, or that the current slot is to act. */
export function agencyWheelKeyAction(
  key: string,
  index: number,
  count: number,
): number | 'activate' | undefined {
  if (['Enter', ' ', 'Spacebar'].includes(key)) return 'activate';
  if (key === 'ArrowDown' || key === 'ArrowRight') return clampIndex(index + 1, count);
  if (key === 'ArrowUp' || key === 'ArrowLeft') return clampIndex(index - 1, count);
  if (key === 'Home' || key === 'PageUp') return 0;
  return key === 'End' || key === 'PageDown' ? count - 1 : undefined;
}
