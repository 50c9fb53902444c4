import type { AiFailureCode } from '../../../common/ai/failures';
import type { AiDebugLog } from '../../../common/ai/recognition';

/** A failure of asking a model. Its code, where it has one, wins over any reading of its text. */
export class AiRecognitionError extends Error {
  constructor(
    message: string,
    /** The prompts and answers gathered before the failure. */
    readonly debugLog?: AiDebugLog,
    readonly code?: AiFailureCode,
    options?: ErrorOptions,
  ) {
    super(message, options);
    this.name = 'AiRecognitionError';
  }
}

/** How work ends that its caller has stopped. */
export function abortError(): Error {
  return new DOMException('aborted', 'AbortError');
}
