import { useCallback, useState } from 'react';
import type { BatchProgress } from '../../../common/ai/batch';
import { useOneRequest } from '../client/one-request';
import { openAiBatchEvents, readAiBatchStream } from '../jobs/runs';

interface BatchRecognition {
  /** Replays the running or the last batch, then follows it. Resolves when the stream ends, however it ends. */
  subscribeBatch: (onEvent?: (event: BatchProgress) => void) => Promise<void>;
  progress: BatchProgress | null;
  isProcessing: boolean;
}

/** Follows the batch that runs on the server. It never starts or stops one. */
export function useBatchRecognition(): BatchRecognition {
  const request = useOneRequest();
  const [progress, setProgress] = useState<BatchProgress | null>(null);
  const [isProcessing, setProcessing] = useState(false);

  const subscribeBatch = useCallback<BatchRecognition['subscribeBatch']>(
    async (onEvent) => {
      const signal = request.begin();
      setProcessing(true);
      setProgress(null);
      try {
        const { ok, body } = await openAiBatchEvents(signal);
        if (!ok || !body) return;
        await readAiBatchStream(body.getReader(), signal, {
          onEvent: (event) => {
            setProgress(event);
            onEvent?.(event);
          },
        });
      } catch {
        // The batch goes on without its listener, who attaches again.
      } finally {
        if (request.isLatest(signal)) setProcessing(false);
      }
    },
    [request],
  );

  return { subscribeBatch, progress, isProcessing };
}
