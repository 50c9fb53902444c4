import { within } from '../../../../lib/waits';
import { DEPOSITPHOTOS_PORTAL_BUDGET_BYTES, DEPOSITPHOTOS_PORTAL_CONCURRENCY } from './rules';

interface Flight {
  size: number;
  /** The halvings before its start. */
  generation: number;
}

export type PortalAdmission = ReturnType<typeof createPortalAdmission>;

/**
 * Which file may start now. Files start in their order, and never so many that one of them gets less of a slow
 * link than its deadline reckons with. A time-out halves the room; two without a success between them end it.
 */
export function createPortalAdmission() {
  const passed = new Set<number>();
  const flights = new Set<Flight>();
  const waiters: (() => void)[] = [];
  let turn = 0;
  let limit = DEPOSITPHOTOS_PORTAL_CONCURRENCY;
  let budget = DEPOSITPHOTOS_PORTAL_BUDGET_BYTES;
  let generation = 0;
  let hasSucceeded = false;
  let halted = false;

  function wake(): void {
    for (const waiter of waiters.splice(0)) waiter();
  }

  /** The file has started, or never will. */
  function pass(index: number): void {
    passed.add(index);
    while (passed.has(turn)) turn++;
    wake();
  }

  function noteTimeout(flight: Flight): 'halved' | 'halted' | undefined {
    // A wave of time-outs acts once.
    if (halted || flight.generation < generation) return undefined;
    halted = generation > 0 && !hasSucceeded;
    if (halted) return 'halted';
    limit = Math.max(1, Math.floor(limit / 2));
    budget = Math.floor(budget / 2);
    generation++;
    hasSucceeded = false;
    return 'halved';
  }

  return {
    inFlight: () => flights.size,
    limit: () => limit,
    halted: () => halted,
    pass,
    fits(index: number, size: number): boolean {
      if (halted || index !== turn) return false;
      const largest = Math.max(size, ...[...flights].map((flight) => flight.size));
      return flights.size === 0 || (flights.size < limit && (flights.size + 1) * largest <= budget);
    },
    enter(index: number, size: number): Flight {
      const flight = { size, generation };
      flights.add(flight);
      pass(index);
      return flight;
    },
    leave(flight: Flight, outcome: 'ok' | 'timeout' | 'failed') {
      flights.delete(flight);
      hasSucceeded ||= outcome === 'ok';
      wake();
      return outcome === 'timeout' ? noteTimeout(flight) : undefined;
    },
    /** Until something has changed, or the stop. */
    async wait(signal: AbortSignal): Promise<void> {
      await within(Infinity, new Promise<void>((resolve) => waiters.push(resolve)), signal);
    },
  };
}
