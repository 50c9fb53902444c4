/** What the agencies take as a video's frame rate, and where a rate is moved to that they refuse. */

/** The three odd ones are broadcast rates in their own right and are never moved to a whole one. */
const ACCEPTED_RATES = [23.98, 24, 25, 29.97, 30, 50, 59.94, 60] as const;
export const INTEGER_TARGETS = [24, 25, 30, 50, 60] as const;

/** Frames per second on either side of an accepted rate. */
const TOLERANCE = 0.005;
const ROUNDING_SLACK = 1e-9;

export function isSameFrameRate(fps: number, rate: number): boolean {
  return Math.abs(rate - fps) <= TOLERANCE + ROUNDING_SLACK;
}

export function isAcceptedFrameRate(fps: number): boolean {
  return ACCEPTED_RATES.some((rate) => isSameFrameRate(fps, rate));
}

/** Of two that are equally near, the larger one. */
export function nearestTargetFrameRate(fps: number): number {
  return INTEGER_TARGETS.reduce<number>(
    (best, rate) => (Math.abs(rate - fps) <= Math.abs(best - fps) ? rate : best),
    INTEGER_TARGETS[0],
  );
}
