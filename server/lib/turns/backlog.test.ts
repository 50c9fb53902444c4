import { expect, test } from 'vitest';
import { createBacklog } from './backlog';

test('does what is asked for again once, in its turn, and no more at a time than there are places', async () => {
  const done: string[] = [];
  let busy = 0;
  const backlog = createBacklog<string>(
    () => 2,
    async (item) => {
      expect(++busy).toBeLessThanOrEqual(2);
      await new Promise(setImmediate);
      done.push(item);
      busy -= 1;
    },
  );
  for (const key of ['a', 'b', 'c', 'd']) backlog.add(key, `${key}1`);
  expect([backlog.waiting('a'), backlog.waiting('c'), backlog.size()]).toEqual([undefined, 'c1', 4]);
  // "a" is in work already, so it is done anew; "c" is not.
  for (const key of ['a', 'c']) backlog.add(key, `${key}2`);
  await backlog.idle();
  expect(done).toEqual(['a1', 'b1', 'c2', 'd1', 'a2']);

  backlog.add('e', 'e1');
  for (const key of ['f', 'g']) backlog.add(key, key);
  backlog.clear();
  await backlog.idle();
  expect(done.slice(5)).toEqual(['e1', 'f']);
});
