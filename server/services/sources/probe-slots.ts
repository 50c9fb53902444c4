/*
 * Bounds how many checks of roots run at once. Each holds one of the four threads that Node has for files,
 * and on a dead share it holds it for as long as the system likes. Suspects (roots that may hang) never take
 * both slots, so local roots are still checked while a share hangs.
 */

const MAX_PROBE_STATS = 2;
const MAX_SUSPECT_STATS = 1;

interface ProbeSlots {
  /**
   * True once the slot is taken, false when none came free before `deadline` (by `performance.now`).
   * `onGrant` runs at the very moment of the grant.
   */
  acquireSlot(deadline: number, suspect: boolean, onGrant: () => void): Promise<boolean>;
  releaseSlot(suspect: boolean): void;
}

interface Waiter {
  suspect: boolean;
  grant(): void;
}

export function createProbeSlots(): ProbeSlots {
  let statsInFlight = 0;
  let suspectInFlight = 0;
  const slotWaiters = new Set<Waiter>();

  const isFree = (suspect: boolean) =>
    statsInFlight < MAX_PROBE_STATS && (!suspect || suspectInFlight < MAX_SUSPECT_STATS);

  function take(suspect: boolean): void {
    statsInFlight += 1;
    if (suspect) suspectInFlight += 1;
  }

  return {
    acquireSlot(deadline, suspect, onGrant) {
      if (isFree(suspect)) {
        take(suspect);
        onGrant();
        return Promise.resolve(true);
      }
      return new Promise((resolve) => {
        const waiter: Waiter = {
          suspect,
          grant() {
            clearTimeout(timer);
            onGrant();
            resolve(true);
          },
        };
        const giveUp = () => {
          slotWaiters.delete(waiter);
          resolve(false);
        };
        const timer = setTimeout(giveUp, Math.max(0, deadline - performance.now())).unref();
        slotWaiters.add(waiter);
      });
    },

    releaseSlot(suspect) {
      statsInFlight -= 1;
      if (suspect) suspectInFlight -= 1;
      for (const waiter of slotWaiters) {
        if (!isFree(waiter.suspect)) continue;
        slotWaiters.delete(waiter);
        take(waiter.suspect);
        waiter.grant();
        return;
      }
    },
  };
}
