import { expect, it } from 'vitest';
import type { EventStream } from '../http/sse-channel';
import { createRunSlots } from './run-slot';

it('lets a released run neither free, end nor speak for its successor', () => {
  const slots = createRunSlots();
  const hung = slots.take('key')!;
  expect(slots.take('key')).toBeNull();
  hung.publish({ from: 'hung' });
  slots.forceRelease('key');
  const next = slots.take('key')!;
  next.publish({ from: 'next' });

  const heard: string[] = [];
  const stream = {
    write: (frame: string) => heard.push(frame.trim()),
    end: () => heard.push('end'),
    onClose() {},
  };
  slots.follow('key', stream as unknown as EventStream);
  hung.publish({ from: 'hung' });
  expect([hung.signal.aborted, hung.end()]).toEqual([true, 'released']);
  expect([slots.current('key'), next.signal.aborted]).toEqual([next, false]);
  expect(heard).toEqual(['data: {"from":"next"}']);
  expect([next.end(), heard.at(-1), slots.isTaken('key')]).toEqual(['own', 'end', false]);
});
