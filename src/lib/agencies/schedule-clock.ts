import { useSyncExternalStore } from 'react';
import type { ScheduleTime } from '../../../common/jobs/schedule';
import { createStore } from '../view/store';

/*
 * Schedules go by one clock, that of the computer that runs Corvalo. A page that is open in another time zone would
 * otherwise send files hours early.
 */

const clock = createStore<{ zone?: string }>({});

/** The zone comes with every list of the schedules. Without one that the browser knows, the page's own counts. */
export function setScheduleZone(zone?: string): void {
  clock.set({ zone: isKnown(zone) ? zone : undefined });
}

export function scheduleTimeNow(): ScheduleTime {
  return scheduleTimeOf(new Date());
}

export function scheduleTimeOf(instant: Date, timeZone = clock.get().zone): ScheduleTime {
  const format = new Intl.DateTimeFormat('en', {
    ...{ timeZone, hourCycle: 'h23', year: 'numeric' },
    ...{ month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit' },
  });
  const parts = Object.fromEntries(format.formatToParts(instant).map(({ type, value }) => [type, value]));
  return `${parts.year}-${parts.month}-${parts.day} ${parts.hour}:${parts.minute}`;
}

/** The zone that schedules go by, if its clock shows another time than this page's, now or in another season. */
export function foreignScheduleZone(): string | undefined {
  const { zone } = clock.get();
  if (!zone) return undefined;
  const own = Intl.DateTimeFormat().resolvedOptions().timeZone;
  const quarter = 91 * 86_400_000;
  const isSame = [0, 1, 2, 3].every((later) => {
    const instant = new Date(Date.now() + later * quarter);
    return scheduleTimeOf(instant, zone) === scheduleTimeOf(instant, own);
  });
  return isSame ? undefined : zone;
}

/** Renders again with every minute. */
export const useScheduleTimeNow = () => useSyncExternalStore(follow, scheduleTimeNow);
export const useForeignScheduleZone = () => useSyncExternalStore(clock.subscribe, foreignScheduleZone);

function follow(listener: () => void): () => void {
  const timer = setInterval(listener, 10_000);
  const unsubscribe = clock.subscribe(listener);
  return () => {
    clearInterval(timer);
    unsubscribe();
  };
}

function isKnown(timeZone?: string): boolean {
  try {
    return Boolean(timeZone && new Intl.DateTimeFormat('en', { timeZone }));
  } catch {
    return false;
  }
}
