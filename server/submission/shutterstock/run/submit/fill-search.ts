/*
 * The portal takes a selection all or nothing: ten files against four free places give none, and one file that it
 * objects to spoils every selection that holds it. So the search shrinks its attempts until they fit.
 */

/** Counts only refused attempts. Halving a hundred files down to one takes seven. */
const MAX_ATTEMPTS = 24;

export interface AttemptAnswer {
  accepted: string[];
  limitHit: boolean;
}

export interface FillOptions {
  /** May shrink the attempts, but only the portal's own word ends the search. */
  predictedRemaining?: number;
  signal?: AbortSignal;
  log?(line: string): void;
}

export interface FillResult {
  submitted: string[];
  /** Still pending at the end. */
  held: string[];
  /** Refused when tried alone. */
  refused: string[];
  limitConfirmed: boolean;
  attempts: number;
  stoppedEarly?: 'aborted' | 'budget';
}

export async function fillRemainingQuota(
  batch: readonly string[],
  attempt: (names: string[]) => Promise<AttemptAnswer>,
  { predictedRemaining = Infinity, signal, log }: FillOptions = {},
): Promise<FillResult> {
  const fill: FillResult = {
    submitted: [],
    held: [...batch],
    refused: [],
    limitConfirmed: false,
    attempts: 0,
  };
  const say = (line: string) => log?.(`fill attempt ${fill.attempts}: ${line}`);
  let upper = Math.max(0, predictedRemaining);
  let lastRefused = Infinity;
  // Outlives acceptances: the bad file is still pending, and would spoil the next large attempt too.
  let ceiling = Infinity;
  let refusals = 0;

  while (fill.held.length > 0) {
    if (signal?.aborted) return { ...fill, stoppedEarly: 'aborted' };
    if (refusals >= MAX_ATTEMPTS) return { ...fill, stoppedEarly: 'budget' };
    const fitting = Math.floor(Math.min(fill.held.length, upper, Math.ceil(lastRefused / 2), ceiling));
    if (fitting < 1 && fill.limitConfirmed) break;
    const size = Math.max(1, fitting);
    const names = fill.held.slice(0, size);
    fill.attempts += 1;
    say(`${size} file(s), upper=${upper === Infinity ? 'unknown' : upper}`);

    const { accepted, limitHit } = await attempt(names);
    if (accepted.length > 0) {
      fill.submitted.push(...accepted);
      fill.held = fill.held.filter((name) => !accepted.includes(name));
      upper -= accepted.length;
      lastRefused = Infinity;
      say(`${accepted.length} accepted`);
      if (!limitHit) continue;
    }

    refusals += 1;
    if (limitHit) {
      fill.limitConfirmed = true;
      lastRefused = size;
      upper = Math.min(upper, size - 1);
      say(`limit reported — remaining < ${size}`);
      if (upper < 1) break;
    } else if (size === 1) {
      fill.refused.push(...fill.held.splice(0, 1));
      ceiling = Infinity;
      lastRefused = Infinity;
      say(`"${names[0]}" was refused on its own — set aside, continuing with ${fill.held.length}`);
    } else {
      lastRefused = size;
      ceiling = Math.ceil(size / 2);
      say('refused with no limit notice — retrying smaller');
    }
  }
  return fill;
}
