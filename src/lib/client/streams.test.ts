import { describe, expect, it } from 'vitest';
import { readEventStream } from './event-stream';
import { readNdjsonStream } from './ndjson';

/** The text's bytes in chunks of the given size, so that lines and characters are cut anywhere. */
function readerOf(text: string, chunkSize: number) {
  const bytes = new TextEncoder().encode(text);
  let at = 0;
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      if (at >= bytes.length) return controller.close();
      controller.enqueue(bytes.slice(at, at + chunkSize));
      at += chunkSize;
    },
  });
  return body.getReader();
}

const never = new AbortController().signal;

describe.each([1, 7, 1000])('with chunks of %i bytes', (chunkSize) => {
  it('reads each frame of an event stream once and passes over the rest', async () => {
    const frames: unknown[] = [];
    const text = [
      ': heartbeat',
      'event: message',
      'data: {"name":"海邊 🌅"}\r',
      '',
      'data: {broken',
      'data:{"no":"blank"}',
      'data: [1,2]',
    ].join('\n');
    await readEventStream(readerOf(text, chunkSize), never, (frame) => frames.push(frame));
    expect(frames).toEqual([{ name: '海邊 🌅' }, [1, 2]]);
  });

  it('reads each line of newline-delimited JSON', async () => {
    const items: unknown[] = [];
    const text = '{"path":"/å"}\n\n  {"path":"b"}  \nnot json\n{"path":"c"}';
    await readNdjsonStream(readerOf(text, chunkSize), never, (item) => items.push(item));
    expect(items).toEqual([{ path: '/å' }, { path: 'b' }, { path: 'c' }]);
  });
});

it('stops at an abort, and lets go of the body', async () => {
  const abort = new AbortController();
  const reader = readerOf('{"n":1}\n{"n":2}\n{"n":3}\n', 8);
  const items: unknown[] = [];
  await readNdjsonStream(reader, abort.signal, (item) => {
    items.push(item);
    if (items.length === 2) abort.abort();
  });
  expect(items).toEqual([{ n: 1 }, { n: 2 }]);
  expect(await reader.read()).toEqual({ done: true, value: undefined });
});

it('tells its caller when a read fails', async () => {
  const body = new ReadableStream<Uint8Array>({ pull: (controller) => controller.error(new Error('cut')) });
  await expect(readEventStream(body.getReader(), never, () => {})).rejects.toThrow('cut');
});
