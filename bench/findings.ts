/** A line of the report. */
export interface Finding {
  what: string;
  value: string;
  aim?: string;
}

/** Gives how long it took, in milliseconds. */
export type Round = () => Promise<number>;

/**
 * Runs both in turn, so that a machine whose speed changes meanwhile changes it for both, and compares them
 * round by round. The first round warms up and does not count.
 */
export async function sideBySide(
  ours: { what: string; run: Round },
  alone: { what: string; run: Round },
  { rounds, aim }: { rounds: number; aim: string },
): Promise<Finding[]> {
  const pairs: [number, number][] = [];
  for (let round = 0; round <= rounds; round++) {
    const pair: [number, number] = [await ours.run(), await alone.run()];
    if (round > 0) pairs.push(pair);
  }
  const ratio = median(pairs.map(([mine, other]) => mine / other));
  return [
    { what: ours.what, value: milliseconds(median(pairs.map(([mine]) => mine))) },
    { what: alone.what, value: milliseconds(median(pairs.map(([, other]) => other))) },
    { what: 'ratio', value: ratio.toFixed(2), aim },
  ];
}

export async function timed(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}

export function median(values: readonly number[]): number {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length / 2;
  return (sorted[Math.ceil(middle) - 1]! + sorted[Math.floor(middle)]!) / 2;
}

export function milliseconds(value: number): string {
  return `${value.toFixed(value < 10 ? 1 : 0)} ms`;
}

export function printFindings(title: string, findings: readonly Finding[]): void {
  const width = Math.max(...findings.map(({ what }) => what.length));
  console.log(`\n${title}`);
  for (const { what, value, aim } of findings) {
    console.log(`  ${what.padEnd(width)}  ${value.padStart(9)}${aim ? `   aim: ${aim}` : ''}`);
  }
}
