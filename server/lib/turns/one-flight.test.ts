import { expect, test, vi } from 'vitest';
import { createFlights, createKeyedQueue } from './one-flight';

test('callers of one key share a run, which starts at once and frees the key before they hear', async () => {
  const flights = createFlights<boolean>();
  const run = vi.fn(async () => flights.has('a'));
  const both = [flights.join('a', run), flights.join('a', run)];
  expect(run).toHaveBeenCalledTimes(1);
  expect(await flights.join('b', async () => false)).toBe(false);
  expect(await both[0]!.then(() => flights.has('a'))).toBe(false);
  expect(await Promise.all(both)).toEqual([true, true]);
  await flights.join('a', run);
  expect(run).toHaveBeenCalledTimes(2);
});

test('a run that throws fails all its callers and frees the key', async () => {
  const flights = createFlights<number>();
  const first = flights.join('a', () => {
    throw new Error('broken');
  });
  await expect(flights.join('a', async () => 1)).rejects.toThrow('broken');
  await expect(first).rejects.toThrow('broken');
  expect(await flights.join('a', async () => 2)).toBe(2);
});

test('tasks of a key run in order, past a failure, while other keys go ahead', async () => {
  const queue = createKeyedQueue();
  const order: string[] = [];
  let fail = (_: Error) => {};
  const first = queue.run('a', () => new Promise((_, reject) => (fail = reject)));
  void queue.run('a', async () => {
    order.push('second');
    void queue.run('a', () => new Promise(setImmediate).then(() => order.push('late')));
  });
  expect(queue.size('a')).toBe(2);
  await queue.run('b', async () => order.push('other'));
  expect(queue.size('b')).toBe(0);
  await queue.idle((key) => key === 'b');

  const idle = queue.idle();
  fail(new Error('broken'));
  await expect(first).rejects.toThrow('broken');
  await idle;
  expect(order).toEqual(['other', 'second', 'late']);
  expect(queue.size('a')).toBe(0);
});
