import { createStore, useField } from '../../lib/view/store';

/* Adobe refuses quick reads of its older pages for a while. The cooldown only informs; it blocks nothing. */

const ADOBE_THROTTLE_COOLDOWN_MS = 60_000;
export const ADOBE_OLDER_PAGE_THRESHOLD = 200;

const cooldown = createStore<{ start: number | null }>({ start: null });

export const startThrottleCooldown = () => cooldown.set({ start: Date.now() });
export const clearThrottleCooldown = () => cooldown.set({ start: null });
export const useThrottleCooldownStart = () => useField(cooldown, 'start');

export function cooldownSecondsLeft(start: number | null, now: number): number {
  if (start === null) return 0;
  const left = Math.min(start + ADOBE_THROTTLE_COOLDOWN_MS - now, ADOBE_THROTTLE_COOLDOWN_MS);
  return Math.max(0, Math.ceil(left / 1000));
}
