/** After telling, rest this many times as long as the telling took. */
const REST_FACTOR = 20;
const LONGEST_REST_MS = 1000;

/**
 * For news that is a whole state and changes in bursts. However often the returned function is called, `tell` runs
 * once afterwards, in a later turn. Dear news is told less often, so that telling takes a small share of the
 * server's time however large the state grows; the last change is always told.
 */
export function createAnnouncer(tell: () => void): () => void {
  let isDue = false;
  let restsUntil = 0;

  function run(): void {
    isDue = false;
    const started = performance.now();
    tell();
    const ended = performance.now();
    restsUntil = ended + Math.min((ended - started) * REST_FACTOR, LONGEST_REST_MS);
  }

  return () => {
    if (isDue) return;
    isDue = true;
    // Never at once: after a change that took long, waiting requests come first.
    setTimeout(run, Math.max(1, restsUntil - performance.now())).unref();
  };
}
