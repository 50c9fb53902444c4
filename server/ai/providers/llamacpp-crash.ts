/* A request can take llama.cpp down with it: the router, or the process in which the model runs. */
import { errorText } from '../../lib/error-text';
import { getLogger } from '../../lib/logger/registry';
import { AiRecognitionError } from '../core/errors';
import { loadLlamacppModel } from '../llamacpp/readiness';
import { failureCodeOf } from './classify';

class RepeatedCrash extends AiRecognitionError {
  constructor(cause: unknown) {
    const message = `The llama.cpp server ended twice while it worked on this (${errorText(cause)})`;
    super(message, undefined, 'model-crash', { cause });
  }
}

/** Then the request itself is at fault, and one more try would only end the server again. */
export function isRepeatedCrash(error: unknown): boolean {
  return error instanceof RepeatedCrash || (error instanceof Error && error.cause instanceof RepeatedCrash);
}

/** Starts what has ended, and asks once more. */
export async function askAgainAfterCrash(
  ask: () => Promise<string>,
  model: string,
  signal?: AbortSignal,
): Promise<string> {
  try {
    return await ask();
  } catch (error) {
    if (!isCrash(error)) throw error;
    getLogger('ai').warn(`llamacpp: starting "${model}" again after ${errorText(error)}`);
  }
  await loadLlamacppModel(model, signal);
  return ask().catch((error: unknown) => {
    throw isCrash(error) ? new RepeatedCrash(error) : error;
  });
}

function isCrash(error: unknown): boolean {
  const text = errorText(error);
  // The last is the router's word for a model that went away under a request.
  return ['connection', 'model-crash'].includes(failureCodeOf(error, text)) || text.includes('proxy error: ');
}
