import type { TrackedAgency } from './agencies';

/** The accepted length of a video, in seconds. Both ends belong to it. */
interface DurationWindow {
  minSec: number;
  maxSec: number;
}

const DEFAULT_MIN_SEC = 5;
const DEFAULT_MAX_SEC = 60;

/** The window that the settings `videoMinSeconds` and `videoMaxSeconds` give, from their stored texts. */
export function resolveVideoDurationLimits(
  minRaw: string | null | undefined,
  maxRaw: string | null | undefined,
): Record<TrackedAgency, DurationWindow> {
  const minSec = parseSeconds(minRaw) ?? DEFAULT_MIN_SEC;
  const maxSec = parseSeconds(maxRaw) ?? DEFAULT_MAX_SEC;
  const window = minSec < maxSec ? { minSec, maxSec } : { minSec: DEFAULT_MIN_SEC, maxSec: DEFAULT_MAX_SEC };
  return { adobe: { ...window }, shutterstock: { ...window }, getty: { ...window } };
}

/** A video whose length is not known counts as out of range. */
export function isDurationOutOfRange(
  duration: number | null | undefined,
  minSec: number,
  maxSec: number,
): boolean {
  return !(typeof duration === 'number' && duration >= minSec && duration <= maxSec);
}

/** Plain decimals only: `Number` alone would also take "1e3", "0x10" and "Infinity". */
function parseSeconds(raw: string | null | undefined): number | undefined {
  const text = raw?.trim() ?? '';
  if (!/^\d+(\.\d+)?$/.test(text)) return undefined;
  const seconds = Number(text);
  return Number.isFinite(seconds) && seconds > 0 ? seconds : undefined;
}
