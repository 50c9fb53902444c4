import { expect, it } from 'vitest';
import { createSseChannel, type EventStream } from './sse-channel';

function listener() {
  const frames: string[] = [];
  const closers: (() => void)[] = [];
  const stream: EventStream = {
    closed: false,
    isRead: true,
    send: () => {},
    write: (frame) => frames.push(frame),
    end: () => {
      frames.push('END');
      for (const close of closers) close();
    },
    onClose: (close) => closers.push(close),
  };
  return { frames, stream };
}

const frame = (n: number) => `data: {"n":${n}}\n\n`;

it('replays a run to a late listener before the live events, and after its end', () => {
  const channel = createSseChannel();
  channel.publish('adobe', { n: 1 });
  channel.publish('getty', { n: 9 });

  const late = listener();
  channel.replay('adobe', late.stream);
  channel.subscribe('adobe', late.stream);
  channel.publish('adobe', { n: 2 });
  expect(channel.subscriberCount('adobe')).toBe(1);
  channel.endAll('adobe');
  expect(late.frames).toEqual([frame(1), frame(2), 'END']);
  expect(channel.subscriberCount('adobe')).toBe(0);

  const later = listener();
  channel.replay('adobe', later.stream);
  expect(later.frames).toEqual([frame(1), frame(2)]);
  channel.reset('adobe');
  channel.replay('adobe', later.stream);
  expect(later.frames).toHaveLength(2);
});

it('forgets a listener that leaves', () => {
  const channel = createSseChannel();
  const { frames, stream } = listener();
  channel.subscribe('adobe', stream);
  stream.end();
  channel.publish('adobe', { n: 1 });
  expect(frames).toEqual(['END']);
});
