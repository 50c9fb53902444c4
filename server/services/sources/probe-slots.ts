/*
 * Bounds how many checks of roots run at once. Each holds one of the threads that Node has for files, and on a
 * dead share it holds it for as long as the system likes. All together never take more than half of the threads, and
 * suspects (roots that may hang) a quarter, so local roots are still checked while shares hang.
 */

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
  const threads = Number(process.env.UV_THREADPOOL_SIZE) || 4;
  let statsInFlight = 0;
  let suspectInFlight = 0;
  const slotWaiters = new Set<Waiter>();

  const isFree = (suspect: boolean) =>
    statsInFlight < threads / 2 && (!suspect || suspectInFlight < threads / 4);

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
