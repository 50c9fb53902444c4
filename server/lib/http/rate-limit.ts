interface RateLimit {
  /** Whether the address has used up what it may do within the window. */
  isReached(address: string): boolean;
  count(address: string): void;
}

/** Counts for each address by itself, so that one caller cannot lock the others out. */
export function createRateLimit(limit: number, windowMs: number): RateLimit {
  const times = new Map<string, number[]>();
  const recent = (address: string) =>
    (times.get(address) ?? []).filter((time) => time > Date.now() - windowMs);
  return {
    isReached: (address) => recent(address).length >= limit,
    count(address) {
      const counted = [...recent(address), Date.now()];
      // Set anew, it comes last: those that have gone quiet gather at the start.
      times.delete(address);
      times.set(address, counted);
      for (const known of times.keys()) {
        if (recent(known).length > 0) break;
        times.delete(known);
      }
    },
  };
}
