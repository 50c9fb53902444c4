import { afterEach, expect, test, vi } from 'vitest';
import { serve } from '../../../tests/page/serve';
import { inPage } from '../../../tests/page/test-page';
import { useBatchRecognition } from './batch-recognition';

afterEach(() => vi.unstubAllGlobals());

test('a stream gives way to its successor, and tells nothing after the end of the batch', async () => {
  const streams: ReadableStreamDefaultController<Uint8Array>[] = [];
  serve({
    'GET /api/ai/batch/events': (_body, _url, { signal }) =>
      new Response(
        new ReadableStream({
          start(stream) {
            streams.push(stream);
            signal?.addEventListener('abort', () => stream.error(signal.reason));
          },
        }),
      ),
  });
  const { result } = inPage().render(useBatchRecognition);
  const told: string[] = [];
  const follow = (name: string) => result.current(({ status }) => void told.push(`${name} ${status}`));
  const first = follow('first');
  const second = follow('second');
  await first;
  await vi.waitFor(() => expect(streams).toHaveLength(2));
  streams[1]?.enqueue(
    new TextEncoder().encode('data: {"status":"batch_done"}\n\ndata: {"status":"error"}\n\n'),
  );
  streams[1]?.close();
  await second;
  expect(told).toEqual(['second batch_done']);
});
