import type { BatchProgress } from '../../../common/ai/batch';
import type { AiDebugLog, AiRecognitionResult } from '../../../common/ai/recognition';
import { readEventStream } from '../client/event-stream';

export interface BatchStreamHandlers {
  onEvent: (event: BatchProgress) => void;
  onResult?: (path: string, result: AiRecognitionResult) => void;
}

/** Hands over the events of one batch, up to and including its "batch_done". */
export function readAiBatchStream(
  reader: ReadableStreamDefaultReader<Uint8Array>,
  signal: AbortSignal,
  { onEvent, onResult }: BatchStreamHandlers,
): Promise<void> {
  let isDone = false;
  return readEventStream<BatchProgress>(reader, signal, (event) => {
    if (isDone || signal.aborted) return;
    isDone = event.status === 'batch_done';
    onEvent(event);
    if (event.status === 'completed' && event.result) onResult?.(event.currentFile, event.result);
  });
}

/** A failure that the server reported, with what the model was asked and answered. */
export class AiClientError extends Error {
  readonly debugLog?: AiDebugLog;

  constructor(message: string, debugLog?: AiDebugLog) {
    super(message);
    this.name = 'AiClientError';
    this.debugLog = debugLog;
  }
}
