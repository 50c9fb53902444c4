/*
 * For tests of Pond5's runs: to be put in place of the module of waits. A pause takes no time, and lets the test act
 * between two steps of the run.
 */
import { vi } from 'vitest';
import type * as Waits from '../../../server/lib/waits';
import { hurriedSleep, hurriedWaits, lastOpenedPage } from './hurried-page';

const INGEST_PAUSE_MS = 15_000;

export const hooks = {
  inPause: (_ms: number): unknown => undefined,
  user: 'idle' as 'idle' | 'away' | 'acts',
};

export const passMinutes = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000);

export const onceInIngest = (act: () => unknown) => {
  hooks.inPause = (ms) => {
    if (ms !== INGEST_PAUSE_MS) return;
    hooks.inPause = () => {};
    return act();
  };
};

export function shortPauses(original: typeof Waits): typeof Waits {
  const waits = hurriedWaits(original, async (ms, signal) => {
    await hooks.inPause(ms);
    if (ms === INGEST_PAUSE_MS) passMinutes(3);
    return hurriedSleep(ms, signal);
  });
  const pollUntil: typeof waits.pollUntil = async (look, options) => {
    // The stand-in's pages are whole once they have loaded: a marker that is not there never comes.
    const isMarker = options.everyMs === 300;
    const user = options.timeoutMs === 300_000 ? hooks.user : 'idle';
    const isInVain = isMarker ? !(await look()) : user === 'away';
    if (isInVain) return { outcome: 'timeout' };
    return waits.pollUntil(async () => {
      vi.setSystemTime(Date.now() + options.everyMs);
      // Only while the run waits for them: a check that is passed before anybody saw it would not count.
      if (user === 'acts') {
        await lastOpenedPage()
          ?.evaluate(
            `{ const button = document.querySelector('#login, #solve'); button?.click(); button?.remove(); }`,
          )
          .catch(() => {});
        await hurriedSleep(0);
      }
      return look();
    }, options);
  };
  return { ...waits, pollUntil };
}
