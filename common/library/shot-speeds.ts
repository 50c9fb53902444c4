/** How fast a video runs, as it is stored and sent to the agencies. */
export const VALID_SHOT_SPEEDS = ['Slow Motion', 'Real Time', 'Time Lapse'] as const;

export type ShotSpeed = (typeof VALID_SHOT_SPEEDS)[number];
