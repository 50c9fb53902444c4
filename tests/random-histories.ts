import { seededRandom } from './stand-ins/bad-line';

/** One world in which a history is played, from its beginning. Each step is a text, so that it can be played again. */
export interface World {
  /** What somebody does next, chosen from what is possible now. */
  choose(random: () => number): string;
  /** Carries a step out, and throws when a rule is broken. A step that is no longer possible does nothing. */
  play(step: string): Promise<void>;
  /** Lets all that is under way come to its end, and throws when a rule is broken. */
  settle(): Promise<void>;
  close(): Promise<void>;
}

interface Fault {
  steps: string[];
  error: unknown;
}

/**
 * Plays `count` random histories of `length` steps. The first that goes wrong is shortened, and fails with its seed
 * and the fewest steps that still go wrong. `HISTORIES=1000` plays as many, which takes a longer `--testTimeout`, too;
 * `SEED=7` begins with that one.
 */
export async function playRandomHistories(
  begin: () => Promise<World>,
  count: number,
  length = 20,
): Promise<void> {
  const first = Number(process.env.SEED ?? 1);
  const last = first + Number(process.env.HISTORIES ?? count);
  for (let seed = first; seed < last; seed++) {
    const random = seededRandom(seed);
    // The first numbers of neighbouring seeds are alike.
    for (let i = 0; i < 5; i++) random();
    const fault = await playHistory(begin, (world, i) => (i < length ? world.choose(random) : undefined));
    if (fault) throw await told(begin, fault, `Seed ${seed}`);
  }
}

/** Plays these steps, and fails with the rule that they break. */
export async function playFixedHistory(begin: () => Promise<World>, steps: string[]): Promise<void> {
  const fault = await playSteps(begin, steps);
  if (fault) throw fault.error;
}

async function told(begin: () => Promise<World>, fault: Fault, name: string): Promise<Error> {
  const { steps, error } = await shorten(begin, fault);
  const message = error instanceof Error ? error.message : String(error);
  return new Error(`${name}: ${message}\n${JSON.stringify(steps, null, 2)}`, { cause: error });
}

/** Leaves out ever smaller groups of steps for as long as something still goes wrong. */
async function shorten(begin: () => Promise<World>, fault: Fault): Promise<Fault> {
  for (let size = Math.ceil(fault.steps.length / 2); size >= 1; size = size === 1 ? 0 : Math.ceil(size / 2)) {
    for (let at = 0; at < fault.steps.length; ) {
      const shorter = await playSteps(begin, fault.steps.toSpliced(at, size));
      if (shorter) fault = shorter;
      else at += size;
    }
  }
  return fault;
}

function playSteps(begin: () => Promise<World>, steps: string[]): Promise<Fault | undefined> {
  return playHistory(begin, (_world, i) => steps[i]);
}

async function playHistory(
  begin: () => Promise<World>,
  next: (world: World, i: number) => string | undefined,
): Promise<Fault | undefined> {
  const steps: string[] = [];
  const world = await begin();
  try {
    for (let step = next(world, 0); step !== undefined; step = next(world, steps.length)) {
      steps.push(step);
      await world.play(step);
    }
    await world.settle();
  } catch (error) {
    return { steps, error };
  } finally {
    await world.close();
  }
}
