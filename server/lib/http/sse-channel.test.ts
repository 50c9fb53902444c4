import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import Koa from 'koa';
import { expect, it, vi } from 'vitest';
import { createSseChannel, type EventStream, setupSse } from './sse-channel';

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

it('is never silent for as long as a proxy waits', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const server = createServer(new Koa().use((ctx) => void setupSse(ctx)).callback());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  try {
    const { body } = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
    const reader = body!.pipeThrough(new TextDecoderStream()).getReader();
    for (const _ of ['the first minute', 'the second']) {
      vi.advanceTimersByTime(30_000);
      expect((await reader.read()).value).toMatch(/^:.*\n\n$/s);
    }
    await reader.cancel();
    await vi.waitUntil(() => vi.getTimerCount() === 0);
  } finally {
    vi.useRealTimers();
    server.closeAllConnections();
    await new Promise((resolve) => server.close(resolve));
  }
});
