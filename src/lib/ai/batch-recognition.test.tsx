import { act, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { serve } from '../../../tests/page/serve';
import { inPage } from '../../../tests/page/test-page';
import { useBatchRecognition } from './batch-recognition';

afterEach(() => vi.unstubAllGlobals());

test('a stream that was replaced leaves the state of its successor alone', async () => {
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
  await act(async () => {
    const first = result.current.subscribeBatch();
    void result.current.subscribeBatch();
    await first;
  });
  expect(result.current.isProcessing).toBe(true);

  streams[1]?.enqueue(
    new TextEncoder().encode('data: {"status":"batch_done"}\n\ndata: {"status":"error"}\n\n'),
  );
  streams[1]?.close();
  await waitFor(() => expect(result.current.isProcessing).toBe(false));
  expect(result.current.progress?.status).toBe('batch_done');
});
