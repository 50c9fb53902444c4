/*
 * For tests of Getty's runs: to be put in place of the module of waits. A pause moves the clock, and lasts only until the
 * page has its answers. Polls keep their pace: the grid settles by a timer of the page.
 */
import { vi } from 'vitest';
import type * as Waits from '../../../server/lib/waits';
import { hurriedSleep } from './hurried-page';

/** The test may act in a pause. */
export const pauses = { during: (): unknown => undefined };

/** Acts in the first pause in which the condition holds. */
export function once(condition: () => boolean, act: () => unknown): void {
  pauses.during = () => {
    if (!condition()) return;
    pauses.during = () => {};
    act();
  };
}

export function shortPauses(waits: typeof Waits): typeof Waits {
  return {
    ...waits,
    async sleep(ms, signal) {
      await hurriedSleep(ms, signal);
      await pauses.during();
      vi.setSystemTime(Date.now() + ms);
      return signal?.aborted ? 'stopped' : 'done';
    },
  };
}
