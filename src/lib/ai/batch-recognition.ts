import { useCallback } from 'react';
import type { BatchProgress } from '../../../common/ai/batch';
import { useOneRequest } from '../client/one-request';
import { openAiBatchEvents, readAiBatchStream } from '../jobs/runs';

/** Replays the running or the last batch, then follows it. Resolves when the stream ends, however it ends. */
type SubscribeBatch = (onEvent: (event: BatchProgress) => void) => Promise<void>;

/** Follows the batch that runs on the server. It never starts or stops one. */
export function useBatchRecognition(): SubscribeBatch {
  const request = useOneRequest();
  return useCallback(
    async (onEvent) => {
      const signal = request.begin();
      try {
        const { ok, body } = await openAiBatchEvents(signal);
        if (ok && body) await readAiBatchStream(body.getReader(), signal, onEvent);
      } catch {
        // The batch goes on without its listener, who attaches again.
      }
    },
    [request],
  );
}
