import { expect, it, vi } from 'vitest';
import { createEnding } from './ending';

it('closes the last first, once, whatever fails or hangs on the way', async () => {
  const done: string[] = [];
  const exit = vi.fn();
  const ending = createEnding(exit, 50);
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  ending.closeAtEnd(async () => done.push('server'));
  ending.closeAtEnd(() => new Promise(() => {}));
  ending.closeAtEnd(async () => {
    throw new Error('gone already');
  });
  ending.closeAtEnd(async () => done.push('window'));
  await Promise.all([ending.end(), ending.end(1)]);
  expect(done).toEqual(['window', 'server']);
  expect(exit).toHaveBeenCalledExactlyOnceWith(0);
  expect(error).toHaveBeenCalledOnce();
  error.mockRestore();
});
