import { expect, it } from 'vitest';
import { type FillOptions, fillRemainingQuota } from './fill-search';

/** Against a portal that takes all or nothing. Files are named by their numbers, from 1. */
async function search(
  count: number,
  portal: { free?: number; bad?: (file: number) => boolean },
  options?: FillOptions,
) {
  let { free = Infinity, bad = () => false } = portal;
  const sizes: number[] = [];
  const files = Array.from({ length: count }, (_, index) => `${index + 1}`);
  const attempt = async (names: string[]) => {
    sizes.push(names.length);
    const limitHit = names.length > free;
    const accepted = limitHit || names.map(Number).some(bad) ? [] : names;
    free -= accepted.length;
    return { accepted, limitHit };
  };
  return { ...(await fillRemainingQuota(files, attempt, options)), sizes };
}

it('isolates the one file that spoils a selection', async () => {
  expect(await search(10, { bad: (file) => file === 7 })).toMatchObject({
    sizes: [10, 5, 5, 3, 2, 1, 1, 3],
    refused: ['7'],
    held: [],
    limitConfirmed: false,
  });
});

it.each([
  { free: 4, sizes: [10, 5, 3, 1] },
  { free: 0, sizes: [10, 5, 3, 2, 1] },
])('fills exactly $free free places', async ({ free, sizes }) => {
  const fill = await search(10, { free });
  expect(fill).toMatchObject({ sizes, refused: [], limitConfirmed: true });
  expect([fill.submitted.length, fill.held.length, fill.stoppedEarly]).toEqual([free, 10 - free, undefined]);
});

it('believes no estimate of zero without asking the portal', async () => {
  expect((await search(2, {}, { predictedRemaining: 0 })).submitted).toEqual(['1', '2']);
});

it('ends early for its budget of refusals, and for a stop', async () => {
  expect(await search(99, { bad: () => true })).toMatchObject({ attempts: 24, stoppedEarly: 'budget' });
  const stopped = await search(2, {}, { signal: AbortSignal.abort() });
  expect(stopped).toMatchObject({ attempts: 0, held: ['1', '2'], stoppedEarly: 'aborted' });
});
