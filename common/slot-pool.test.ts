import { expect, it } from 'vitest';
import { createSlotPool } from './slot-pool';

it('runs so many at once and the others in the order in which they came, also after a failure', async () => {
  const pool = createSlotPool(2);
  const started: number[] = [];
  const ends: ((fail?: Error) => void)[] = [];
  const start = (job: number) =>
    pool.run(
      () =>
        new Promise<void>((resolve, reject) => {
          started.push(job);
          ends[job] = (fail) => (fail ? reject(fail) : resolve());
        }),
    );
  const settle = () => new Promise((resolve) => setImmediate(resolve));
  const jobs = [0, 1, 2, 3].map(start);

  await settle();
  expect(started).toEqual([0, 1]);
  ends[1]!(new Error('failed'));
  await expect(jobs[1]).rejects.toThrow('failed');
  await settle();
  expect(started).toEqual([0, 1, 2]);
  ends[0]!();
  ends[2]!();
  await settle();
  ends[3]!();
  await Promise.all([jobs[0], jobs[2], jobs[3]]);

  const later = [4, 5, 6].map(start);
  await settle();
  expect(started).toEqual([0, 1, 2, 3, 4, 5]);
  ends[4]!();
  await later[0];
  await settle();
  expect(started).toEqual([0, 1, 2, 3, 4, 5, 6]);
});
