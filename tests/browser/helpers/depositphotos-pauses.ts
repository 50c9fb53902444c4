/*
 * For tests of Depositphotos' runs: to be put in place of the module of waits. A pause takes no time: it moves the clock,
 * and lets the test act between two steps of the run.
 */
import { setImmediate } from 'node:timers/promises';
import { vi } from 'vitest';
import type * as Waits from '../../../server/lib/waits';

export const pauses = { during: (_ms: number): unknown => undefined, isUserAway: false };

export function shortPauses(waits: typeof Waits): typeof Waits {
  return {
    ...waits,
    async pollUntil(look, options) {
      if (pauses.isUserAway && options.timeoutMs === 5 * 60_000) return { outcome: 'timeout' };
      return waits.pollUntil(look, { ...options, everyMs: Math.min(options.everyMs, 200) });
    },
    async sleep(ms, signal) {
      await pauses.during(ms);
      // What a run waits for must be able to happen, or it waits for ever.
      await setImmediate();
      vi.setSystemTime(Date.now() + ms);
      return signal?.aborted ? 'stopped' : 'done';
    },
  };
}
